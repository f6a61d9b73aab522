// Recordings that were interrupted by closing the page or by a full device.
import { useEffect } from 'react';
import { lazyModule } from '#src/core/waves.ts';
import { stagedRecordingIds } from '#src/media/recording/staged-recordings.ts';

const loadRecovery = lazyModule('elsewhere', () => import('./recover-recording.ts'));

/** Saves them at the next start. */
export function UnsavedRecordings() {
  useEffect(() => void saveAll(), []);
  return null;
}

async function saveAll(): Promise<void> {
  const ids = await stagedRecordingIds();
  if (ids.length === 0) return;
  const { recoverRecording } = await loadRecovery();
  for (const id of ids) await recoverRecording(id);
}
