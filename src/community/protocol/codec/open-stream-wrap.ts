import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { ENCRYPTED_SEAL_KIND, EPHEMERAL_STREAM_WRAP_KIND, PLAIN_SEAL_KIND, STREAM_WRAP_KIND } from '../kinds.ts';
import type { OpenedRumorRow, SealKind, StreamKey } from '../types.ts';
import { rumorSendMs } from './rumor-send-ms.ts';
import { parseEventJson } from './event-json.ts';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { StreamError, type StreamErrorCode } from './stream-error.ts';

/** A wrap from a relay, or from the device's store, which doesn't keep signatures. */
export type StreamWrap = Rumor & { readonly sig?: string };

export interface OpenedWrap {
  /** The caller checks its signature before calling `finish`, ideally in a batch with others. */
  readonly seal: NostrEvent;
  /** Decrypts the message inside. */
  readonly finish: () => OpenedRumorRow;
}

/** Decrypts the outer layer. Throws a `StreamError` when the wrap isn't a message of this stream. */
export function openStreamWrap(wrap: StreamWrap, streamKey: StreamKey): OpenedWrap {
  if (wrap.kind !== STREAM_WRAP_KIND && wrap.kind !== EPHEMERAL_STREAM_WRAP_KIND) {
    throw new StreamError('bad-wrap-kind', `not a stream wrap: kind ${wrap.kind}`);
  }
  if (wrap.pubkey !== streamKey.pk) {
    throw new StreamError('author-mismatch', "wrap author is not this stream's address");
  }
  // All readers of a derived stream have its signing key, so checking signatures is only worthwhile for restricted
  // streams.
  if (streamKey.restricted && !(hasSignature(wrap) && verifyEvent(wrap))) {
    throw new StreamError('bad-wrap-signature', 'write-restricted wrap signature invalid');
  }
  const seal = orStreamError('decrypt', 'wrap decrypt', () =>
    parseEventJson(decryptNip44(streamKey.convKey, wrap.content)),
  );
  const sealKind = seal.kind;
  if (!isSealKind(sealKind)) throw new StreamError('bad-seal-kind', `unknown seal kind ${sealKind}`);
  if (!hasSignature(seal)) throw new StreamError('bad-seal-signature', 'seal signature invalid');
  return { seal, finish: () => openSeal(seal, sealKind, wrap, streamKey) };
}

/** Opens a wrap completely, including the check of the seal's signature. */
export function openStreamRumor(wrap: StreamWrap, streamKey: StreamKey): OpenedRumorRow {
  const { seal, finish } = openStreamWrap(wrap, streamKey);
  if (!verifyEvent(seal)) throw new StreamError('bad-seal-signature', 'seal signature invalid');
  return finish();
}

function openSeal(seal: NostrEvent, sealKind: SealKind, wrap: StreamWrap, streamKey: StreamKey): OpenedRumorRow {
  const rumor =
    sealKind === ENCRYPTED_SEAL_KIND
      ? orStreamError('decrypt', 'rumor recover', () => parseEventJson(decryptNip44(streamKey.convKey, seal.content)))
      : orStreamError('parse', 'rumor recover', () => parseEventJson(seal.content));
  if (rumor.pubkey !== seal.pubkey) {
    throw new StreamError('author-mismatch', "rumor author does not match the seal's signer");
  }
  if (!eventIdMatches(rumor)) throw new StreamError('bad-rumor-id', 'rumor id is not its event hash');
  return {
    rumorId: rumor.id as EventId,
    author: rumor.pubkey as Pubkey,
    kind: rumor.kind,
    content: rumor.content,
    tags: rumor.tags,
    ms: rumorSendMs(rumor.created_at, rumor.tags),
    createdAt: rumor.created_at,
    wrapId: wrap.id as EventId,
    streamPk: streamKey.pk,
    sealKind,
    seal,
  };
}

const hasSignature = (event: StreamWrap): event is NostrEvent => event.sig !== undefined;

const isSealKind = (kind: number): kind is SealKind => kind === ENCRYPTED_SEAL_KIND || kind === PLAIN_SEAL_KIND;

function orStreamError<T>(code: StreamErrorCode, step: string, read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw new StreamError(code, `${step}: ${reasonOf(error)}`);
  }
}
