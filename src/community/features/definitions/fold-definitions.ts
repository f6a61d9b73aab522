// Folds the glossaries that members share: one for the whole community, and one for each channel or dialog.
import { type ChannelId, type CommunityId, isHex64, parseChannelId, type Pubkey } from '#src/core/contracts/ids.ts';
import {
  flag,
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
import { formTexts, MAX_MEANING_LENGTH, termText, upTo } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { compareEntries } from '../topics/topic-moves.ts';

const id = where(text, isHex64);
const channelId: Shape<ChannelId> = (input) => parseChannelId(input) ?? WRONG;

const definition = where(
  openObject({
    id,
    author: id as Shape<Pubkey>,
    version: upTo(128),
    term: termText,
    meaning: where(upTo(MAX_MEANING_LENGTH), (meaning) => meaning.trim() !== ''),
    forms: formTexts,
    scope: oneOf('personal', 'dialog', 'community', 'channel'),
    dialogId: optional(id),
    channelId: optional(channelId),
  }),
  ({ channelId: channel, dialogId, scope }) =>
    (scope !== 'dialog' || dialogId !== undefined) && (scope !== 'channel' || channel !== undefined),
);
export type Definition = ShapeValue<typeof definition>;
export type DefinitionScope = Definition['scope'];

export const isValidDefinition = (value: unknown): value is Definition => valueOf(definition, value) !== undefined;

const sharedEntry = object({
  app: oneOf(APP_DATA.definitions),
  community: text,
  definition,
  deleted: optional(flag),
});

export interface SharedDefinition {
  readonly definition: Definition;
  /** When it was first published, in milliseconds. */
  readonly firstMs: number;
}

export interface DefinitionRules {
  readonly communityId: CommunityId;
  /** Whether the author is a member now, whenever the entry was written. */
  readonly isMember: (author: Pubkey) => boolean;
  readonly mayWriteForAll: (author: Pubkey) => boolean;
  readonly isOpenChannel: (channelId: string) => boolean;
}

/** Only its author can change or delete a definition. */
export function foldDefinitions(entries: readonly PlainRumor[], rules: DefinitionRules): SharedDefinition[] {
  const known = new Map<string, { readonly firstMs: number; readonly definition: Definition | undefined }>();
  for (const { author, content, ms } of entries.toSorted(compareEntries)) {
    const entry = valueOf(sharedEntry, parseJsonObject(content));
    if (entry?.community !== rules.communityId || entry.definition.author !== author) continue;
    if (!rules.isMember(author) || !isAllowed(entry.definition, rules)) continue;
    const key = `${author}:${entry.definition.id}`;
    const definitionNow = entry.deleted ? undefined : entry.definition;
    known.set(key, { firstMs: known.get(key)?.firstMs ?? ms, definition: definitionNow });
  }
  return [...known.values()].filter((one): one is SharedDefinition => one.definition !== undefined);
}

function isAllowed({ author, channelId: channel, scope }: Definition, rules: DefinitionRules): boolean {
  switch (scope) {
    case 'personal':
      return false;
    case 'dialog':
      return true;
    case 'channel':
      return channel !== undefined && rules.isOpenChannel(channel);
    case 'community':
      return rules.mayWriteForAll(author);
  }
}
