// Folders in the browser's private file system.

interface FolderUsage {
  readonly entries: number;
  readonly bytes: number;
}

/** Undefined if the folder doesn't exist. */
export async function privateFolderUsage(name: string): Promise<FolderUsage | undefined> {
  const folder = await openFolder(name);
  if (!folder) return undefined;
  try {
    return await usageOf(folder);
  } catch {
    return undefined; // The folder is being removed.
  }
}

/** The folder itself is kept, and so are entries that can't be removed. */
export async function emptyPrivateFolder(name: string): Promise<void> {
  const folder = await openFolder(name);
  if (!folder) return;
  const names: string[] = [];
  for await (const entry of folder.keys()) names.push(entry);
  await Promise.allSettled(names.map((entry) => folder.removeEntry(entry, { recursive: true })));
}

async function openFolder(name: string): Promise<FileSystemDirectoryHandle | undefined> {
  try {
    return await (await navigator.storage.getDirectory()).getDirectoryHandle(name);
  } catch {
    return undefined; // The folder or the file system doesn't exist.
  }
}

async function usageOf(folder: FileSystemDirectoryHandle): Promise<FolderUsage> {
  let entries = 0;
  let bytes = 0;
  for await (const entry of folder.values()) {
    entries += 1;
    if (entry instanceof FileSystemDirectoryHandle) bytes += (await usageOf(entry)).bytes;
    if (entry instanceof FileSystemFileHandle) bytes += (await entry.getFile()).size;
  }
  return { entries, bytes };
}
