// Stores the searchable text of a community's messages in pages, because reading a hundred thousand messages from their
// store takes seconds. Each page covers a time span, and is valid as long as the number of events in that span is
// unchanged.
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { textPageKey } from '#src/core/names/text-page-keys.ts';
import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { EDITABLE_KINDS } from '#src/chat/timeline/fold/editable-kinds.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { WRITTEN_KINDS } from './channel-kinds.ts';
import { channelOf, communityStore } from './community-store.ts';
import { QUARTERS, SHORTEST_KEPT_SECS, textRemovals } from './text-removals.ts';

const KINDS = [...WRITTEN_KINDS, CHANNEL_EDIT_KIND];

export interface MessageText {
  readonly id: string;
  readonly author: string;
  readonly channelId: ChannelId;
  readonly createdAt: number;
  /** In lower case. */
  readonly text: string;
  readonly expiresAt?: number;
  readonly attachments?: readonly { readonly url: string; readonly mime?: string | undefined }[];
  /** Id of the message whose text this one replaces, if both have the same author. */
  readonly edits?: string;
  /** Its text can't be replaced. */
  readonly isFixed?: true;
}

/** In seconds. */
export interface TextSpan {
  readonly since: number;
  readonly length: number;
  /** Number of events of any kind in the store. */
  readonly count: number;
}

export interface TextPage {
  /** The span's number of events when it was read. */
  readonly count: number;
  readonly texts: readonly MessageText[];
}

/** Count of a page that has to be read again. */
export const NEVER_CURRENT = -1;

/** Uses the stored page if it is valid, otherwise reads the messages. */
export async function readTextPage(communityIdHex: CommunityId, span: TextSpan): Promise<TextPage> {
  const { kv } = getLocalDb();
  const { count, length, since } = span;
  const key = textPageKey(communityIdHex, span);
  // The newest page isn't stored, because every new message would replace it.
  const isKept = length >= SHORTEST_KEPT_SECS && since + length <= nowSeconds();
  const kept = isKept ? parsePage(await kv.get(key)) : undefined;
  if (kept?.count === count) return kept;

  let hasRemovals = false;
  const release = textRemovals.subscribe(() => {
    hasRemovals = true;
  });
  try {
    const texts = await readTexts(communityIdHex, span);
    if (hasRemovals) return { count: NEVER_CURRENT, texts };
    const page = { count, texts };
    // If storing fails, the next search reads it again.
    if (isKept) kv.set(key, encodePage(page)).catch(() => {});
    return page;
  } finally {
    release();
  }
}

/** In steps, because reading a whole page would take longer than a frame. */
async function readTexts(communityIdHex: CommunityId, { length, since }: TextSpan): Promise<MessageText[]> {
  const texts: MessageText[] = [];
  const step = Math.ceil(length / QUARTERS);
  for (let at = since; at < since + length; at += step) {
    const filter = { kinds: KINDS, since: at, until: at + step - 1 };
    texts.push(...(await communityStore(communityIdHex).query([filter])).flatMap(textOf));
  }
  return texts;
}

function textOf(event: Rumor): MessageText[] {
  const channelId = channelOf(event);
  if (!channelId) return [];
  const { content, created_at: createdAt, id, kind, pubkey: author, tags } = event;
  const text = { id, author, channelId, createdAt, text: content.toLowerCase() };
  if (kind === CHANNEL_EDIT_KIND) return [{ ...text, edits: firstETagId(event) ?? '' }];
  const expiresAt = expirationOf(tags);
  const attachments = Array.from(parseImetaTags(tags).values(), ({ mime, url }) => ({ url, mime }));
  const isFixed = !EDITABLE_KINDS.includes(kind);
  return [
    {
      ...text,
      ...(isFixed && { isFixed }),
      ...(expiresAt && { expiresAt }),
      ...(attachments.length > 0 && { attachments }),
    },
  ];
}

/** Pages of older builds don't say which texts are fixed, and are read again. */
const FORMAT = 2;

interface StoredPage {
  readonly format: typeof FORMAT;
  readonly count: number;
  /** Authors and channels, referenced by index because many messages share them. */
  readonly names: readonly string[];
  readonly rows: readonly (readonly [
    author: number,
    channel: number,
    text: Omit<MessageText, 'author' | 'channelId'>,
  ])[];
}

function encodePage({ count, texts }: TextPage): string {
  const names = [...new Set(texts.flatMap(({ author, channelId }) => [author, channelId]))];
  const at = new Map(names.map((name, index) => [name, index]));
  const rows = texts.map(
    ({ author, channelId, ...text }) => [at.get(author) ?? 0, at.get(channelId) ?? 0, text] as const,
  );
  return JSON.stringify({ format: FORMAT, count, names, rows } satisfies StoredPage);
}

function parsePage(json: unknown): TextPage | undefined {
  if (typeof json !== 'string') return undefined;
  const { count, format, names, rows } = JSON.parse(json) as StoredPage;
  if (format !== FORMAT) return undefined;
  const texts = rows.map(([author, channel, text]) => ({
    ...text,
    author: names[author] ?? '',
    channelId: (names[channel] ?? '') as ChannelId,
  }));
  return { count, texts };
}
