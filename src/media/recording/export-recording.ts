// Saves a recording where the user wants it, under the names that they have chosen.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { DOWNLOAD_READ_MS, downloadBytes, saveBytesToDevice } from '../device/save-to-device.ts';
import { RECORDING_FILE_EXTENSIONS, RECORDING_MIME_TYPES } from './formats.ts';
import { expandRecordingName, uniqueFileName } from './recording-names.ts';
import { markRecordingSaved, openRecording, removeRecording } from './staged-recordings.ts';
import type { RecordingLabel, StagedRecordingFile } from './types.ts';
import { zipFiles } from './zip-files.ts';

export type RecordingDestination =
  | { readonly kind: 'folder'; readonly handle: FileSystemDirectoryHandle }
  | { readonly kind: 'download' };

export interface RecordingExport {
  readonly id: string;
  readonly label: RecordingLabel;
  readonly files: readonly StagedRecordingFile[];
  readonly destination: RecordingDestination;
  /**
   * The device was full during the recording, so the download may fail without an error. The next start saves it again.
   */
  readonly isDeviceFull?: boolean;
}

export interface SavedRecording {
  /** Number of voices, or 1 for all together. */
  readonly count: number;
  /** Names of the saved files. An archive contains several. */
  readonly names: readonly string[];
  /** A description of where they are. Undefined in browsers, which don't tell. */
  readonly location?: string | undefined;
}

interface RecordedFile {
  readonly folders: readonly string[];
  readonly base: string;
  readonly file: File;
}

/** The recording stays on the device until it is certainly saved. */
export async function exportRecording({ id, label, files, ...wishes }: RecordingExport): Promise<SavedRecording> {
  const { destination, isDeviceFull = false } = wishes;
  const recorded = await openFiles(id, label, files);
  if (destination.kind === 'folder' && (await mayWrite(destination.handle))) {
    try {
      const names = await saveToFolder(destination.handle, label, recorded);
      await removeRecording(id);
      return { count: files.length, names };
    } catch (error) {
      console.warn('call recording: the folder could not take it', error);
    }
  }
  if (isNativePlatform()) {
    const saved = await saveToPhone(label, recorded);
    await removeRecording(id);
    return { count: files.length, ...saved };
  }
  if (recorded.length === 0) {
    await removeRecording(id);
    return { count: 0, names: [] };
  }
  const { name, content } = await packFiles(label, recorded);
  await untilPressed();
  downloadBytes(name, content);
  if (!isDeviceFull) {
    await markRecordingSaved(id);
    // The browser still reads from the files.
    setTimeout(() => void removeRecording(id), DOWNLOAD_READ_MS);
  }
  return { count: files.length, names: [name] };
}

async function openFiles(
  id: string,
  { channel, host, perUser, startedAtMs, template }: RecordingLabel,
  files: readonly StagedRecordingFile[],
): Promise<RecordedFile[]> {
  const folder = await openRecording(id);
  return Promise.all(
    files.map(async ({ staged, title }) => {
      const vars = { user: title, date: new Date(startedAtMs), host, channel };
      const segments = expandRecordingName(template, vars, { perUser });
      const file = await (await folder.getFileHandle(staged)).getFile();
      return { folders: segments.slice(0, -1), base: segments.at(-1) ?? '', file };
    }),
  );
}

/** Doesn't ask for permission, because the user may be elsewhere by now. */
async function mayWrite(folder: FileSystemDirectoryHandle): Promise<boolean> {
  const { queryPermission } = folder as { queryPermission?: (access: { mode: 'readwrite' }) => Promise<string> };
  return !queryPermission || (await queryPermission.call(folder, { mode: 'readwrite' })) === 'granted';
}

async function saveToFolder(
  root: FileSystemDirectoryHandle,
  { format }: RecordingLabel,
  recorded: readonly RecordedFile[],
): Promise<string[]> {
  const names: string[] = [];
  for (const { base, file, folders } of recorded) {
    let folder = root;
    for (const name of folders) folder = await folder.getDirectoryHandle(name, { create: true });
    const existing: string[] = [];
    for await (const name of folder.keys()) existing.push(name);
    const name = uniqueFileName(base, RECORDING_FILE_EXTENSIONS[format], existing);
    const target = await (await folder.getFileHandle(name, { create: true })).createWritable();
    await file.stream().pipeTo(target);
    names.push([...folders, name].join('/'));
  }
  return names;
}

async function saveToPhone({ format }: RecordingLabel, recorded: readonly RecordedFile[]) {
  const names: string[] = [];
  let location: string | undefined;
  for (const { base, file, folders } of recorded) {
    const name = uniqueFileName([...folders, base].join(' - '), RECORDING_FILE_EXTENSIONS[format], names);
    const bytes = new Uint8Array(await file.arrayBuffer());
    location = await saveBytesToDevice(name, bytes, RECORDING_MIME_TYPES[format]);
    names.push(name);
  }
  return { names, location };
}

/** Browsers may block all but the first of several downloads, so several files are packed into one. */
async function packFiles(
  { channel, format, host, startedAtMs }: RecordingLabel,
  recorded: readonly RecordedFile[],
): Promise<{ readonly name: string; readonly content: Blob }> {
  const extension = RECORDING_FILE_EXTENSIONS[format];
  const [first, ...others] = recorded;
  if (first && others.length === 0) {
    return { name: `${[...first.folders, first.base].join(' - ')}.${extension}`, content: first.file };
  }
  const paths: string[] = [];
  for (const { base, folders } of recorded) paths.push(uniqueFileName([...folders, base].join('/'), extension, paths));
  const date = new Date(startedAtMs);
  const content = await zipFiles(
    recorded.map(({ file }, index) => ({ path: paths[index] ?? file.name, content: file })),
    date,
  );
  const [name] = expandRecordingName('%host - %date %time', { user: '', date, host, channel }, { perUser: false });
  return { name: `${name}.zip`, content };
}

/** Browsers may block downloads before the first click or key press, as after a start of the app. */
function untilPressed(): Promise<void> {
  const isPressed = () => navigator.userActivation?.hasBeenActive !== false;
  if (isPressed()) return Promise.resolve();
  return new Promise((resolve) => {
    const stop = new AbortController();
    const check = () => {
      if (!isPressed()) return;
      stop.abort();
      resolve();
    };
    for (const type of ['click', 'keyup']) window.addEventListener(type, check, { capture: true, signal: stop.signal });
  });
}
