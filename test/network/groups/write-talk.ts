// Signs the messages of a group.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { groupThreadReplyTags, velkThreadReplyTags } from '#src/chat/timeline/fold/thread-tags.ts';
import { drawPortrait } from '../portrait.ts';
import { timeOf } from '../seed-community.ts';
import type { Line } from '../seed-conversation.ts';
import { fixedBytes, memberNamed } from '../seed-members.ts';

/**
 * Turns the scripted lines of a talk into signed events for a group. For each line, `writeTalk`
 * yields the message, then its edit if it is a workspace, then the reactions, so that events
 * follow the message they refer to. Lines can refer to earlier ones by id, which the generator
 * remembers while it runs.
 */
export interface Talk {
  readonly id: string;
  readonly lines: readonly Line[];
  /** The kind of lines that have none of their own. */
  readonly kind?: number;
  readonly commentKind?: number;
}

export interface TalkPlace {
  readonly relay: string;
  readonly nowMs: number;
  /** Workspaces use other formats for replies and edits. */
  readonly isWorkspace?: boolean;
  /** Stores a picture and returns its URL. */
  readonly putPicture: (bytes: Uint8Array) => string;
}

const EDIT_KIND = 40_003;

/** Draws the same picture for a name at every start. */
export const drawPictureOf = (name: string, width?: number, height?: number): Uint8Array =>
  drawPortrait(bytesToHex(fixedBytes(name)), width, height);

export function* writeTalk(
  { commentKind = 9, id: groupId, kind = 9, lines }: Talk,
  { isWorkspace = false, nowMs, putPicture, relay }: TalkPlace,
): Generator<NostrEvent, void> {
  // Filled while messages are written, so `replyTo` and `commentOn` have to name an earlier line.
  // Otherwise nothing is found and the message is written without the reference.
  const written = new Map<string, NostrEvent>();
  const h = ['h', groupId];
  for (const line of lines) {
    const created_at = Math.floor(timeOf(line, nowMs) / 1_000);
    const author = memberNamed(line.by);
    const quoted = written.get(line.replyTo ?? '');
    const parent = written.get(line.commentOn ?? '');
    const threadTags = (above: NostrEvent) =>
      isWorkspace ? velkThreadReplyTags(above, groupId) : groupThreadReplyTags(above, groupId, relay);
    // Outside workspaces, an edited line is written once, with its new text and an `edited` tag. A
    // workspace gets the first text and a separate edit event.
    const isRewritten = line.editedTo !== undefined && !isWorkspace;
    // The index gives the pictures of one line different names, such as "Hi 0" and "Hi 1".
    const pictures = Array.from({ length: line.pictures ?? 0 }, (_, at) =>
      putPicture(drawPictureOf(`${line.text} ${at}`)),
    );
    const text = [isRewritten ? line.editedTo : line.text, ...pictures].join('\n');
    const tags = [
      ...(parent ? threadTags(parent) : [h]),
      ...(quoted
        ? [
            ['q', quoted.id, relay, quoted.pubkey],
            ['p', quoted.pubkey],
          ]
        : []),
      ...pictures.map((url) => ['imeta', `url ${url}`, 'm image/png']),
      ...(line.tags ?? []),
    ];
    // A line's own kind comes first, then `commentKind` if the parent was found, then the talk's
    // `kind`.
    const message = author.sign({
      kind: line.kind ?? (parent ? commentKind : kind),
      content: text,
      tags: isRewritten ? [...tags, ['edited', String(created_at + 40)]] : tags,
      created_at,
    });
    yield message;
    if (line.id) written.set(line.id, message);
    const about = ['e', message.id];
    if (line.editedTo !== undefined && isWorkspace) {
      yield author.sign({ kind: EDIT_KIND, content: line.editedTo, tags: [h, about], created_at: created_at + 40 });
    }
    // Runs on across the emojis, so reactions don't share a time. For a message at 1,000, two
    // names under one emoji and one under the next react at 1,007, 1,014 and 1,021.
    let laterSecs = created_at;
    for (const [emoji, names] of Object.entries(line.reactions ?? {})) {
      for (const name of names) {
        laterSecs += 7;
        const target = [h, about, ['p', message.pubkey], ['k', String(message.kind)]];
        yield memberNamed(name).sign({ kind: 7, content: emoji, tags: target, created_at: laterSecs });
      }
    }
  }
}
