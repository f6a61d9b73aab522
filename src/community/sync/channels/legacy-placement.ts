// Communities without ranked roles store a channel's position and category in custom fields of its metadata.
import { type ChannelKind, channelKindOf } from '#src/core/contracts/channel-kinds.ts';
import { isRecord } from '#src/core/shapes.ts';
import type { ChannelMetadata } from '#src/community/protocol/types.ts';

const LEGACY_ORDER_KEY = 'sarvik.order';
const LEGACY_CATEGORY_KEY = 'sarvik.category';
const CATEGORY_MAX_BYTES = 64;

export function legacyChannelPosition(metadata: ChannelMetadata): number | undefined {
  const position = customOf(metadata, LEGACY_ORDER_KEY)?.position;
  return Number.isSafeInteger(position) && (position as number) >= 0 ? (position as number) : undefined;
}

export const withLegacyPosition = (metadata: ChannelMetadata, position?: number): ChannelMetadata =>
  withCustom(metadata, LEGACY_ORDER_KEY, position === undefined ? undefined : { position });

export function legacyCategoryName(metadata: ChannelMetadata): string | undefined {
  const name = customOf(metadata, LEGACY_CATEGORY_KEY)?.name;
  const trimmed = typeof name === 'string' ? name.trim() : '';
  return trimmed && new TextEncoder().encode(trimmed).length <= CATEGORY_MAX_BYTES ? trimmed : undefined;
}

export function withLegacyCategory(metadata: ChannelMetadata, name = ''): ChannelMetadata {
  return withCustom(metadata, LEGACY_CATEGORY_KEY, name.trim() ? { name: name.trim() } : undefined);
}

/** Older editions only state whether it is a voice channel. */
export function channelViewOf({ view, voice }: ChannelMetadata): ChannelKind {
  return view === undefined && voice === true ? 'voice' : channelKindOf(view);
}

export function withChannelView(metadata: ChannelMetadata, view: ChannelKind): ChannelMetadata {
  const { view: _, voice: __, ...rest } = metadata;
  return { ...rest, ...(view !== 'chat' && { view }) } as ChannelMetadata;
}

function customOf({ custom }: ChannelMetadata, key: string): Record<string, unknown> | undefined {
  const value = isRecord(custom) && Object.hasOwn(custom, key) ? custom[key] : undefined;
  return isRecord(value) ? value : undefined;
}

function withCustom(metadata: ChannelMetadata, key: string, value: object | undefined): ChannelMetadata {
  const { custom, ...rest } = metadata;
  const { [key]: _, ...others } = isRecord(custom) ? custom : {};
  const next = value ? { ...others, [key]: value } : others;
  return { ...(rest as ChannelMetadata), ...(Object.keys(next).length > 0 && { custom: next }) };
}
