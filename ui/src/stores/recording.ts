import { quietly, request } from '../backend/backend';
import { t } from '../texts';
import { showNotice } from './dialogs';
import { Store } from './store';

// Whether the conversation is being recorded. The others see it.
export const recording = new Store(false);
let toldServer = '';

// A recording outlives a page that is loaded anew.
export function findRecording(): void {
  quietly(request('voice:is-recording').then((now) => recording.set(now.recording)));
}

export async function startRecording(connectionId: string): Promise<void> {
  await request('connection:set-recording', { connectionId, recording: true });
  toldServer = connectionId;
  recording.set((await request('voice:start-recording')).recording);
}

export async function stopRecording(): Promise<void> {
  const take = await request('voice:stop-recording', {});
  recording.set(false);
  await request('connection:set-recording', { connectionId: toldServer, recording: false });
  if (take.empty) return showNotice(t('recording.empty'));
  const now = new Date().toISOString().slice(0, 16).replace(/[T:]/g, '-');
  const path = await request('app:show-save-dialog', {
    title: t('recording.save'),
    defaultPath: `Talvori-KQ-${now}.wav`,
  });
  if (path) await request('app:write-binary-file', { path, data: take.data });
}
