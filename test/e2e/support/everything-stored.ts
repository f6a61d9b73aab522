import type { Page } from 'playwright-core';

/** Everything that the page can read from the device's storage, as one text. Bytes are written as hex. */
export const everythingStored = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const found: unknown[] = [Object.entries(localStorage), Object.entries(sessionStorage)];
    const done = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>((resolve, reject) => {
        request.addEventListener('success', () => resolve(request.result));
        request.addEventListener('error', () => reject(request.error));
      });
    for (const { name = '' } of await indexedDB.databases()) {
      const database = await done(indexedDB.open(name));
      for (const store of database.objectStoreNames) {
        const objects = database.transaction(store).objectStore(store);
        found.push([name, store, await done(objects.getAllKeys()), await done(objects.getAll())]);
      }
      database.close();
    }
    for (const name of await caches.keys()) {
      found.push((await (await caches.open(name)).keys()).map(({ url }) => url));
    }
    const bytesOf = (value: unknown) => {
      if (value instanceof ArrayBuffer) return new Uint8Array(value);
      return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : undefined;
    };
    return JSON.stringify(found, (_, value: unknown) => {
      const bytes = bytesOf(value);
      return bytes ? Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('') : value;
    });
  });
