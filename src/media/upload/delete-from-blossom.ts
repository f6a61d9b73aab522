import type { Signer } from '#src/core/contracts/signer.ts';
import { mediaHashOfUrl } from '#src/core/media/media-hash.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { forgetOwedCopies } from './owed-copies.ts';
import { authorize } from './upload-to-blossom.ts';

const AUTHORIZED_MS = 600_000;
const TIMEOUT_MS = 15_000;

/**
 * Asks media servers to delete the account's own files. Resolves to the number of deleted files. Files stay there if
 * that fails.
 */
export async function deleteBlossomBlobs(signer: Signer, urls: readonly string[]): Promise<number> {
  const hashesByOrigin = new Map<string, Set<string>>();
  for (const text of urls) {
    const [url, hash] = [parseUrl(text), mediaHashOfUrl(text)];
    if (url?.protocol !== 'https:' || !hash) continue;
    hashesByOrigin.set(url.origin, (hashesByOrigin.get(url.origin) ?? new Set()).add(hash));
  }
  await forgetOwedCopies([...hashesByOrigin.values()].flatMap((hashes) => [...hashes]));
  const counts = await Promise.allSettled(
    Array.from(hashesByOrigin, async ([origin, hashes]) => {
      const host = new URL(origin).hostname;
      const authorization = await authorize(signer, 'delete', 'Delete', [...hashes], AUTHORIZED_MS, host);
      const answers = await Promise.allSettled(
        Array.from(hashes, async (hash) =>
          fetch(new URL(`/${hash}`, origin), {
            method: 'DELETE',
            headers: { authorization },
            signal: AbortSignal.timeout(TIMEOUT_MS),
          }),
        ),
      );
      return answers.filter((answer) => answer.status === 'fulfilled' && answer.value.ok).length;
    }),
  );
  return counts.reduce((total, count) => total + (count.status === 'fulfilled' ? count.value : 0), 0);
}
