import type { Signer } from '#src/core/contracts/signer.ts';
import { mediaHashOfUrl } from '#src/core/media/media-hash.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { askForMirrors, uploadToBlossom } from './upload-to-blossom.ts';

const MESSAGES = messageDescriptorMap({
  cannotCopy: { id: 'useUploadFile.cannotCopy', defaultMessage: "This file can't be copied." },
  downloadFailed: { id: 'useUploadFile.downloadFailed', defaultMessage: 'Download failed ({status})' },
});

const TIMEOUT_MS = 60_000;

export interface CopyOptions {
  readonly servers: readonly string[];
  readonly preferred?: string | undefined;
  readonly signer: Signer;
  readonly policy: MediaPolicy;
}

/** Resolves to the URL of a copy on the account's servers, or of the file itself if it is there already. */
export async function copyToMediaServers(url: string, options: CopyOptions): Promise<string> {
  const { policy, preferred, servers, signer } = options;
  const origin = parseUrl(url)?.origin;
  if (servers.some((server) => parseUrl(server)?.origin === origin)) return url;
  const address = policyMediaUrl(url, policy);
  if (!address) throw new Error(translate(MESSAGES.cannotCopy));

  const hash = mediaHashOfUrl(url);
  try {
    if (hash) return await Promise.any(await askForMirrors(url, hash, servers, signer));
  } catch {
    // Many servers don't fetch files themselves.
  }
  const response = await fetch(address, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  if (!response.ok) throw new Error(translate(MESSAGES.downloadFailed, { status: response.status }));
  const content = await response.blob();
  const name = parseUrl(url)?.pathname.split('/').at(-1) || 'file';
  const [first] = await uploadToBlossom(new File([content], name, { type: content.type }), servers, signer, {
    preferred,
  });
  return first?.[1] ?? url;
}
