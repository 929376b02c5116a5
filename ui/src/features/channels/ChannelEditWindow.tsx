import type { WindowProps } from '../feature';
import { CreateChannel } from './CreateChannel';
import { EditChannel } from './EditChannel';

export default function ChannelEditWindow({ params }: WindowProps) {
  const Form = params.get('mode') === 'create' ? CreateChannel : EditChannel;
  return <Form params={params} />;
}
