// Reasons why media servers reject a file. They are requested before a long upload, and shown after a failed one.
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const MESSAGES = messageDescriptorMap({
  tooLarge: {
    id: 'blossomPreflight.tooLarge',
    defaultMessage: 'The file is larger than your media servers accept.',
  },
  badType: { id: 'blossomPreflight.badType', defaultMessage: "Your media servers don't accept this type of file." },
  paymentRequired: {
    id: 'blossomPreflight.paymentRequired',
    defaultMessage: 'Your media servers require payment for this upload.',
  },
  refused: { id: 'blossomPreflight.refused', defaultMessage: 'Your media servers refused this file.' },
});
const ENCRYPTED_REFUSED = messageDescriptor({
  id: 'blossomPreflight.encryptedRefused',
  defaultMessage: "Your media servers don't accept encrypted files. Add one that does in Relays › Media.",
});

const TIMEOUT_MS = 5_000;
const MAX_REASON_CHARS = 200;
const REFUSALS: ReadonlyMap<number, keyof typeof MESSAGES> = new Map([
  [402, 'paymentRequired'],
  [413, 'tooLarge'],
  [415, 'badType'],
]);

export interface UploadRefusal {
  readonly status: number;
  readonly reason?: string | undefined;
}

export interface UploadDescriptor {
  readonly size: number;
  readonly type?: string;
}

/** Resolves to undefined if one of the servers may accept such a file, or doesn't say. Never rejects. */
export async function preflightMediaServers(
  servers: readonly string[],
  descriptor: UploadDescriptor,
  signal?: AbortSignal,
): Promise<UploadRefusal | undefined> {
  if (servers.length === 0) return undefined;
  const refusals: UploadRefusal[] = [];
  const answers = servers.map(async (server) => {
    const refusal = await preflight(server, descriptor, signal);
    if (!refusal) return;
    refusals.push(refusal);
    throw new Error('refused');
  });
  try {
    await Promise.any(answers);
    return undefined;
  } catch {
    return { status: refusals[0]?.status ?? 0, reason: refusals.find(({ reason }) => reason)?.reason };
  }
}

async function preflight(
  server: string,
  { size, type }: UploadDescriptor,
  signal?: AbortSignal,
): Promise<UploadRefusal | undefined> {
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const response = await fetch(new URL('/upload', server), {
      method: 'HEAD',
      headers: { 'X-Content-Length': String(size), ...(type && { 'X-Content-Type': type }) },
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    });
    const reason = response.headers.get('x-reason') ?? undefined;
    return REFUSALS.has(response.status) ? { status: response.status, reason } : undefined;
  } catch {
    return undefined; // Many servers don't support this request.
  }
}

export const preflightRefusalText = ({ status, reason }: UploadRefusal): string =>
  reason || translate(MESSAGES[REFUSALS.get(status) ?? 'refused']);

/** The server's reason for a failed upload. Undefined if the server didn't refuse it. */
export function blossomErrorReason(error: unknown): string | undefined {
  const errors: readonly unknown[] = error instanceof AggregateError ? error.errors : [error];
  for (const each of errors) {
    const [, status, said = ''] =
      /^Blossom request failed \((\d+)\): ([^]*)$/.exec(each instanceof Error ? each.message : '') ?? [];
    if (status === undefined) continue;
    const text = said.trim();
    const isReadable = text !== '' && text.length <= MAX_REASON_CHARS && !text.startsWith('<');
    return isReadable ? text : preflightRefusalText({ status: Number(status) });
  }
  return undefined;
}

/** For servers that reject encrypted files. Undefined if the upload failed for another reason. */
export const encryptedUploadRefusedText = (error: unknown): string | undefined =>
  blossomErrorReason(error) && translate(ENCRYPTED_REFUSED);
