import { AudioLines } from 'lucide-react';
import type { Feature } from '../feature';
import { startEventSounds } from './play';
import { followSoundEvents } from './soundEvents';

export const sounds: Feature = {
  settingsPages: [
    {
      name: 'sounds',
      group: 'sound',
      title: 'sounds.title',
      Icon: AudioLines,
      load: () => import('./SoundsPage'),
    },
  ],
  start: () => followSoundEvents(startEventSounds()),
};
