import type { WindowProps } from '../../features/feature';
import { startServers } from '../../stores/servers';
import { CreateChannel } from './CreateChannel';
import { EditChannel } from './EditChannel';

startServers();

export default function ChannelEditWindow({ params }: WindowProps) {
  const Form = params.get('mode') === 'create' ? CreateChannel : EditChannel;
  return <Form params={params} />;
}
