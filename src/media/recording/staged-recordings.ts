// Recordings as they lie in the browser's private file system until they are saved.
import { CALL_RECORDINGS_FOLDER } from '#src/core/names/databases.ts';
import { recordingLock } from '#src/core/names/locks.ts';
import { NOTES_FILE, parseNotes, type RecordingNotes } from './recording-notes.ts';

/** Makes a recording this tab's own for as long as the page is open. False when another tab has it. */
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

/** From now on nobody saves it again, though its files are still there. */
export const markRecordingSaved = async (id: string): Promise<void> =>
  (await openRecording(id)).removeEntry(NOTES_FILE);

/** Nothing when the recording is saved or was never begun. */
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
    // Somebody has removed it already, or the next start will.
  }
}

export async function stagedRecordingIds(): Promise<string[]> {
  try {
    const root = await navigator.storage.getDirectory();
    const ids: string[] = [];
    for await (const id of (await root.getDirectoryHandle(CALL_RECORDINGS_FOLDER)).keys()) ids.push(id);
    return ids;
  } catch {
    return []; // Nobody has recorded anything here.
  }
}
