// Recordings in the browser's private file system, until they are saved.
import { CALL_RECORDINGS_FOLDER } from '#src/core/names/databases.ts';
import { recordingLock } from '#src/core/names/locks.ts';
import { NOTES_FILE, parseNotes, type RecordingNotes } from './recording-notes.ts';

/** Reserves a recording for this tab while the page is open. Resolves to false if another tab has it. */
export function claimRecording(id: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const keep = (lock: Lock | null) => {
      resolve(lock !== null);
      return lock ? new Promise<void>(() => {}) : undefined;
    };
    navigator.locks.request(recordingLock(id), { ifAvailable: true }, keep).catch(reject);
  });
}

export async function openRecording(id: string): Promise<FileSystemDirectoryHandle> {
  const root = await navigator.storage.getDirectory();
  return (await root.getDirectoryHandle(CALL_RECORDINGS_FOLDER)).getDirectoryHandle(id);
}

/** Prevents saving it again, although its files still exist. */
export const markRecordingSaved = async (id: string): Promise<void> =>
  (await openRecording(id)).removeEntry(NOTES_FILE);

/** Undefined if the recording is already saved, or was never started. */
export async function readRecordingNotes(id: string): Promise<RecordingNotes | undefined> {
  try {
    const notes = await (await openRecording(id)).getFileHandle(NOTES_FILE);
    return parseNotes(await (await notes.getFile()).text());
  } catch {
    return undefined;
  }
}

export async function removeRecording(id: string): Promise<void> {
  try {
    const root = await navigator.storage.getDirectory();
    await (await root.getDirectoryHandle(CALL_RECORDINGS_FOLDER)).removeEntry(id, { recursive: true });
  } catch {
    // It is already removed, or the next start will do so.
  }
}

export async function stagedRecordingIds(): Promise<string[]> {
  try {
    const root = await navigator.storage.getDirectory();
    const ids: string[] = [];
    for await (const id of (await root.getDirectoryHandle(CALL_RECORDINGS_FOLDER)).keys()) ids.push(id);
    return ids;
  } catch {
    return []; // Nothing was recorded here.
  }
}
