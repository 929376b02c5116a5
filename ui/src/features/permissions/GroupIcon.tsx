import { Shield } from 'lucide-react';
import { ServerIcon } from '../../components/pictures/ServerIcon';

interface GroupIconProps {
  connectionId: string;
  iconId: number;
}

export const GroupIcon = ({ connectionId, iconId }: GroupIconProps) =>
  iconId ? <ServerIcon iconId={iconId} connectionId={connectionId} /> : <Shield size={16} aria-hidden />;
