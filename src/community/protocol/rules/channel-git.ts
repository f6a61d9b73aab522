// The public git repositories attached to a channel, stored in its metadata. Detached ones stay in the list, because
// their activity from before still belongs to the channel.
import { compareTexts } from '#src/core/compare-texts.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import {
  normalizeRelayHints,
  parseRepositoryAddress,
  type RepositoryAddress,
} from '#src/core/nostr/repository-address.ts';
import { isRecord } from '#src/core/shapes.ts';
import type { ChannelMetadata, CommunityChannel } from '../types.ts';
import { GIT_ATTACHMENT_KEY } from './git-entry.ts';

const MAX_ATTACHMENTS = 128;
const MAX_RELAY_HINTS = 8;

export interface GitAttachment {
  readonly address: RepositoryAddress;
  /** Relays that have the repository's activity. */
  readonly relayHints: readonly RelayUrl[];
  /** Unix seconds, like `detachedAt`. */
  readonly attachedAt: number;
  readonly detachedAt?: number;
}

/** Removes invalid attachments. This is the last step of parsing a channel's metadata. */
export function normalizeChannelGitEntry(metadata: ChannelMetadata): ChannelMetadata {
  const { custom, ...rest } = metadata;
  if (!isRecord(custom)) return metadata;
  const { [GIT_ATTACHMENT_KEY]: entry, ...others } = custom;
  if (isRecord(entry)) return setChannelGitRepositories(metadata, channelGitRepositories(metadata));
  return (Object.keys(others).length > 0 ? { ...rest, custom: others } : rest) as ChannelMetadata;
}

/** All attachments of a channel, current and detached, in chronological order. */
export function channelGitRepositories(
  metadata: Pick<CommunityChannel, 'custom'> | ChannelMetadata,
): readonly GitAttachment[] {
  const entry = isRecord(metadata.custom) ? metadata.custom[GIT_ATTACHMENT_KEY] : undefined;
  const repositories = isRecord(entry) ? entry.repositories : undefined;
  if (!Array.isArray(repositories)) return [];
  return capped(normalizeGitAttachments(repositories.flatMap((repository) => parseAttachment(repository) ?? [])));
}

/** The repositories that are currently attached. */
export const openRepositories = (channel: Pick<CommunityChannel, 'custom'>): readonly GitAttachment[] =>
  channelGitRepositories(channel).filter(({ detachedAt }) => detachedAt === undefined);

/** Whether activity at this time, in unix seconds, belongs to the channel. */
export const isAttachmentActiveAt = (
  { attachedAt, detachedAt = Infinity }: Pick<GitAttachment, 'attachedAt' | 'detachedAt'>,
  secs: number,
): boolean => attachedAt <= secs && secs < detachedAt;

/** Stores the attachments in the metadata. If there are too many, the newest are dropped. */
export function setChannelGitRepositories(
  metadata: ChannelMetadata,
  attachments: readonly GitAttachment[],
): ChannelMetadata {
  const custom = isRecord(metadata.custom) ? metadata.custom : {};
  const entry = isRecord(custom[GIT_ATTACHMENT_KEY]) ? custom[GIT_ATTACHMENT_KEY] : {};
  const repositories = capped(normalizeGitAttachments(attachments)).map(
    ({ address, relayHints, attachedAt, detachedAt }) => ({
      address: address.coordinate,
      relayHints,
      attachedAt,
      ...(detachedAt !== undefined && { detachedAt }),
    }),
  );
  return { ...metadata, custom: { ...custom, [GIT_ATTACHMENT_KEY]: { ...entry, repositories } } };
}

/** Sorts chronologically and removes duplicates, as well as attachments that end before they start. */
function normalizeGitAttachments(attachments: readonly GitAttachment[]): readonly GitAttachment[] {
  const distinct = new Map<string, GitAttachment>();
  const sorted = attachments
    .filter(({ attachedAt, detachedAt = attachedAt }) => detachedAt >= attachedAt)
    .toSorted((a, b) => a.attachedAt - b.attachedAt || compareTexts(a.address.coordinate, b.address.coordinate));
  for (const attachment of sorted) {
    const { address, attachedAt, detachedAt, relayHints } = attachment;
    const key = `${attachedAt} ${detachedAt} ${address.coordinate}`;
    if (!distinct.has(key)) distinct.set(key, { ...attachment, relayHints: normalizeRelayHints(relayHints) });
  }
  return [...distinct.values()];
}

const capped = (attachments: readonly GitAttachment[]): readonly GitAttachment[] =>
  attachments
    .slice(0, MAX_ATTACHMENTS)
    .map((attachment) => ({ ...attachment, relayHints: attachment.relayHints.slice(0, MAX_RELAY_HINTS) }));

function parseAttachment(value: unknown): GitAttachment | undefined {
  if (!isRecord(value) || typeof value.address !== 'string' || !Array.isArray(value.relayHints)) return undefined;
  const { attachedAt, detachedAt } = value;
  const address = parseRepositoryAddress(value.address);
  if (!address || !isTime(attachedAt) || !(detachedAt === undefined || isTime(detachedAt))) return undefined;
  if (detachedAt !== undefined && detachedAt < attachedAt) return undefined;
  const texts = value.relayHints.filter((hint) => typeof hint === 'string');
  return { address, relayHints: normalizeRelayHints(texts.slice(0, MAX_RELAY_HINTS)), attachedAt, detachedAt };
}

const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
