// The entries that members publish about dialogs: curated conversations, made of messages from public channels.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import {
  type ChannelId,
  type CommunityId,
  type EventId,
  isHex64,
  parseChannelId,
  parseEventId,
  type Pubkey,
} from '#src/core/contracts/ids.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import {
  dropped,
  either,
  isRecord,
  list,
  number,
  object,
  oneOf,
  openObject,
  optional,
  parseJsonObject,
  type Shape,
  type ShapeValue,
  text,
  valueOf,
  where,
  WRONG,
} from '#src/core/shapes.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { combineIds } from '#src/community/protocol/keys/key-info.ts';
import { readEvent } from '#src/community/protocol/codec/event-json.ts';

export const MAX_TITLE_LENGTH = 200;
export const MAX_DIALOG_MESSAGES = 100;
export const MAX_DIALOG_TOPICS = 40;
export const MAX_DIALOG_TAGS = 40;
const MAX_TAG_LENGTH = 80;
/** More than any relay accepts for a wrap. */
const MAX_PROOF_LENGTH = 500_000;
const MAX_URL_LENGTH = 4_096;
export const DIALOG_COLORS = 8;

const branded =
  <Id>(parse: (value: unknown) => Id | undefined): Shape<Id> =>
  (input) =>
    parse(input) ?? WRONG;
const channelId = branded<ChannelId>(parseChannelId);
const messageId = branded<EventId>(parseEventId);
const hexId = where(text, isHex64);
const pubkey = hexId as Shape<Pubkey>;

const messageRef = object({
  id: messageId,
  source: channelId,
  /** When the message was written, in Unix seconds. */
  at: dropped(number),
  /** When the message was added to the dialog. */
  added: dropped(number),
});
export type DialogMessageRef = ShapeValue<typeof messageRef>;

const isTag = (tag: string): boolean => tag !== '' && tag.length <= MAX_TAG_LENGTH && !/\s/.test(tag);
const tags = where(list(where(text, isTag)), ({ length }) => length <= MAX_DIALOG_TAGS);

const signedEvent: Shape<NostrEvent> = (input) => {
  try {
    const { sig, ...event } = readEvent(input);
    return sig === undefined ? WRONG : { ...event, sig };
  } catch {
    return WRONG;
  }
};

const imageRef: Shape<EncryptedImageRef | null> = (input) =>
  isValidImageRef(input) ? ((input ?? null) as EncryptedImageRef | null) : WRONG;

const common = { app: oneOf(APP_DATA.dialogs), community: text };
// Fields that only newer versions know are kept when this one edits the dialog.
const dialogContent = openObject({
  id: hexId,
  /**
   * The id is derived from the salt and the author's key, so nobody else can claim to be the author. Older versions had
   * no salt.
   */
  salt: dropped(hexId),
  title: where(text, (title) => visibleName(title) !== '' && title.length <= MAX_TITLE_LENGTH),
  messages: where(list(messageRef), ({ length }) => length <= MAX_DIALOG_MESSAGES),
  topicIds: where(list(channelId), ({ length }) => length <= MAX_DIALOG_TOPICS),
  tags,
  /** `null` removes the picture; without a value it stays. */
  image: optional(imageRef),
  color: dropped(where(number, (color) => Number.isInteger(color) && color >= 0 && color < DIALOG_COLORS)),
  anchor: optional(() => WRONG) as Shape<undefined>,
});
export type DialogContent = ShapeValue<typeof dialogContent>;

export const dialogIdOf = (maker: Pubkey, salt: string): string =>
  bytesToHex(combineIds(hexToBytes(maker), hexToBytes(salt)));

const dialogEntry = object({ ...common, type: oneOf('dialog'), dialog: dialogContent });
const anchorEntry = object({
  ...common,
  type: oneOf('anchor'),
  dialogId: hexId,
  anchor: messageRef,
  /** The signed wrap of the message. */
  proof: where(signedEvent, ({ content }) => content.length < MAX_PROOF_LENGTH),
});
const deletionEntry = object({ ...common, type: oneOf('delete-dialog'), dialogId: hexId, dialogAuthor: pubkey });
const tagsEntry = object({
  ...common,
  type: oneOf('message-tags'),
  source: channelId,
  id: messageId,
  messageAuthor: pubkey,
  tags,
});

const anyEntry = either(either(dialogEntry, anchorEntry), either(deletionEntry, tagsEntry));
export type DialogEntry = ShapeValue<typeof anyEntry>;
export type AnchorEntry = ShapeValue<typeof anchorEntry>;

export function parseDialogEntry(json: string, communityId: CommunityId): DialogEntry | undefined {
  const entry = valueOf(anyEntry, parseJsonObject(json));
  return entry?.community === communityId ? entry : undefined;
}

/** Also accepts `null` and `undefined`, for dialogs without a picture. */
export function isValidImageRef(value: unknown): boolean {
  if (value === null || value === undefined) return true;
  if (!isRecord(value)) return false;
  const { hash, key, nonce, url } = value;
  const address = typeof url === 'string' && url.length <= MAX_URL_LENGTH ? parseUrl(url) : undefined;
  return (
    isHex64(key) &&
    isHex64(hash) &&
    /^[0-9a-f]{32}$/.test(String(nonce)) &&
    address !== undefined &&
    /^https?:$/.test(address.protocol) &&
    address.username === '' &&
    address.password === ''
  );
}

/** Hashtags in their normal form, without duplicates. */
export function normalizeDialogTags(raw: readonly string[]): string[] {
  const normal = raw.map((tag) => tag.trim().replace(/^#+/, '').normalize('NFKC').toLowerCase()).filter(isTag);
  return [...new Set(normal)].slice(0, MAX_DIALOG_TAGS);
}
