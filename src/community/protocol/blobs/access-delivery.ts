// Keys for members who joined after a key was handed out: a member who holds it publishes copies in the channel's
// access stream, each encrypted for one recipient.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { parseEpoch } from '../keys/key-info.ts';
import { ENCRYPTED_SEAL_KIND, REKEY_KIND } from '../kinds.ts';
import type { AccessDelivery, Epoch, Hex64, PlainRumor, StreamRumor } from '../types.ts';
import { buildStreamRumor } from '../codec/build-stream-rumor.ts';
import { parseRekeyContent, type RekeyBlob, rekeyContent } from './rekey-content.ts';
import { recipientsOf } from './recipients.ts';
import { singleTagValue } from './single-tag.ts';

const MAX_CERTS = 120;
const RECIPIENTS = 80;
const CERTIFIED_RECIPIENTS = 48;
const MAX_PARTS = 4_294_967_295;

/** Returns `undefined` if the rumor isn't a valid delivery. */
export function parseAccessDelivery(opened: PlainRumor): AccessDelivery | undefined {
  const { author, content, kind, sealKind = ENCRYPTED_SEAL_KIND, tags } = opened;
  if (kind !== REKEY_KIND || sealKind !== ENCRYPTED_SEAL_KIND) return undefined;
  const form = singleTagValue(tags, 'delivery');
  const scope = singleTagValue(tags, 'scope');
  const newEpoch = parseEpoch(singleTagValue(tags, 'newepoch'));
  const writer = singleTagValue(tags, 'writer');
  const blobs = parseRekeyContent(content);
  if (typeof form !== 'string' || !form || newEpoch === undefined || !blobs) return undefined;
  const scopeIdHex = lowerHex(scope);
  const writerHex = lowerHex(writer);
  if (!scopeIdHex || (writer !== undefined && !writerHex)) return undefined;
  const mint = parseMint(tags);
  return {
    deliverer: author,
    form,
    scopeIdHex,
    newEpoch,
    ...(writerHex && { writer: writerHex as Pubkey }),
    certs: tags.flatMap(parseCert).slice(0, MAX_CERTS),
    ...(mint && { mint }),
    blobs,
  };
}

function lowerHex(value: unknown): Hex64 | undefined {
  const hex = typeof value === 'string' ? value.toLowerCase() : undefined;
  return isHex64(hex) ? hex : undefined;
}

function parseCert(tag: readonly string[]): (readonly [Pubkey, string])[] {
  const [name, member, signature = ''] = tag;
  const memberHex = lowerHex(member);
  const isCert = tag.length === 3 && name === 'cert' && memberHex && /^[0-9a-f]{128}$/i.test(signature);
  return isCert ? [[memberHex as Pubkey, signature.toLowerCase()]] : [];
}

function parseMint(tags: PlainRumor['tags']): readonly [part: number, count: number] | undefined {
  const [, ...values] = tags.find(([name]) => name === 'mint') ?? [];
  const [part = '', count = ''] = values;
  if (![part, count].every((value) => /^\+?\d+$/.test(value))) return undefined;
  const numbers = [Number(part), Number(count)] as const;
  return numbers[0] >= 1 && numbers[0] <= numbers[1] && numbers[1] <= MAX_PARTS ? numbers : undefined;
}

export interface DeliveredKey {
  readonly scopeIdHex: Hex64;
  readonly epoch: Epoch;
  readonly timeSecs: number;
  /** The address of a writer key, or the public key of a certifier. */
  readonly writer?: Pubkey;
  /** Certificates by recipient, for those who have one. */
  readonly certs?: ReadonlyMap<Pubkey, string>;
  /** Whether these deliveries start a writer epoch. Only then are they numbered. */
  readonly isMint?: boolean;
}

/**
 * `blobs`: the encrypted key for each recipient, in the order of `recipients`. Returns one delivery even without
 * recipients.
 */
export function buildAccessDeliveries(
  deliverer: Pubkey,
  { certs, epoch, isMint = false, scopeIdHex, timeSecs, writer }: DeliveredKey,
  recipients: readonly Pubkey[],
  blobs: readonly RekeyBlob[],
): StreamRumor[] {
  const perRumor = certs && certs.size > 0 ? CERTIFIED_RECIPIENTS : RECIPIENTS;
  const count = Math.max(1, Math.ceil(recipients.length / perRumor));
  return Array.from({ length: count }, (_, index) => {
    const [start, end] = [index * perRumor, (index + 1) * perRumor];
    const certTags = recipients.slice(start, end).flatMap((member) => {
      const signature = certs?.get(member);
      return signature ? [['cert', member, signature]] : [];
    });
    return buildStreamRumor({
      kind: REKEY_KIND,
      content: rekeyContent(blobs.slice(start, end)),
      tags: [
        ['scope', scopeIdHex],
        ['newepoch', String(epoch)],
        ['delivery', 'access'],
        ...(writer ? [['writer', writer]] : []),
        ...certTags,
        ...(isMint ? [['mint', String(index + 1), String(count)]] : []),
      ],
      pubkey: deliverer,
      createdAtSecs: timeSecs,
    });
  });
}

/** Returns a test for whether any of these deliveries contains a copy of its key for a member. */
export const deliveredTo = (deliveries: readonly AccessDelivery[]): ((member: Pubkey) => boolean) =>
  recipientsOf(
    deliveries.map(({ blobs, deliverer, newEpoch, scopeIdHex }) => ({
      sender: deliverer,
      scopeHex: scopeIdHex,
      epoch: newEpoch,
      blobs,
    })),
  );
