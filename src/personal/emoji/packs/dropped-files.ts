/** All dropped files, including those in folders at any depth. */
export async function collectDroppedFiles(drop: DataTransfer): Promise<File[]> {
  // The browser empties the list after the event.
  const files = [...drop.files];
  const entries = [...drop.items].flatMap((item) => item.webkitGetAsEntry?.() ?? []);
  if (entries.length === 0) return files;
  return (await Promise.all(entries.map(filesIn))).flat();
}

async function filesIn(entry: FileSystemEntry): Promise<File[]> {
  try {
    if (isFile(entry)) return [await new Promise<File>((resolve, reject) => entry.file(resolve, reject))];
    const children = await readFolder((entry as FileSystemDirectoryEntry).createReader());
    return (await Promise.all(children.map(filesIn))).flat();
  } catch {
    return []; // Skips what can't be read.
  }
}

/** Browsers return the entries of a folder in batches. */
async function readFolder(reader: FileSystemDirectoryReader): Promise<FileSystemEntry[]> {
  const part = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
  return part.length === 0 ? [] : [...part, ...(await readFolder(reader))];
}

const isFile = (entry: FileSystemEntry): entry is FileSystemFileEntry => entry.isFile;
