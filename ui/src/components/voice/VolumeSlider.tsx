import { t } from '../../texts';
import { Range } from '../Range';

interface Props {
  volume: number; // percent
  title?: string;
  disabled?: boolean;
  onChange: (volume: number) => void;
}

// How loud a person or a sound is, for this user only.
export function VolumeSlider({ volume, title = t('context.volume'), disabled, onChange }: Props) {
  return (
    <Range
      min={0}
      max={200}
      step={5}
      value={volume}
      disabled={disabled}
      aria-label={t('context.volume')}
      title={title}
      onChange={({ target }) => onChange(target.valueAsNumber)}
    />
  );
}
