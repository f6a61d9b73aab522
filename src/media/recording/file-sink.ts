import { steadyMs } from '#src/core/clock.ts';

/** A file in the browser's private file system, as workers access it. */
export interface StagedFile {
  readonly getSize: () => number;
  readonly read: (into: Uint8Array<ArrayBuffer>, options: { readonly at: number }) => number;
  readonly write: (bytes: Uint8Array<ArrayBuffer>, options: { readonly at: number }) => number;
  readonly truncate: (size: number) => void;
  readonly flush: () => void;
  readonly close: () => void;
}

/** This much is lost if the device is turned off. */
const FLUSH_MS = 5_000;

/** Writes to a file, and flushes it regularly. */
export class FileSink {
  readonly file: StagedFile;
  #size = 0;
  #flushedAtMs = steadyMs();

  constructor(file: StagedFile) {
    this.file = file;
  }

  append(bytes: Uint8Array<ArrayBuffer>): void {
    this.writeAt(this.#size, bytes);
  }

  writeAt(offset: number, bytes: Uint8Array<ArrayBuffer>): void {
    for (let done = 0; done < bytes.length;) {
      const rest = bytes.subarray(done);
      const written = this.file.write(rest, { at: offset + done });
      // On a full device, some browsers don't throw, but return an impossible number.
      if (written <= 0 || written > rest.length) throw new DOMException('The device is full', 'QuotaExceededError');
      done += written;
    }
    this.#size = Math.max(this.#size, offset + bytes.length);
    if (steadyMs() - this.#flushedAtMs <= FLUSH_MS) return;
    this.file.flush();
    this.#flushedAtMs = steadyMs();
  }

  close(): void {
    this.file.close();
  }
}
