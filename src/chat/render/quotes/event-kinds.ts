// Names for kinds of events that aren't messages.
import { FileText, Film, FolderGit2, Image, Layers, Music, Server, Users, Zap, type LucideIcon } from 'lucide-react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

const MESSAGES = messageDescriptorMap({
  profile: { id: 'embeddedNote.kind.profile', defaultMessage: 'Profile' },
  followList: { id: 'embeddedNote.kind.followList', defaultMessage: 'Follow list' },
  repost: { id: 'embeddedNote.kind.repost', defaultMessage: 'Repost' },
  badgeAward: { id: 'embeddedNote.kind.badgeAward', defaultMessage: 'Badge award' },
  photo: { id: 'embeddedNote.kind.photo', defaultMessage: 'Photo' },
  video: { id: 'embeddedNote.kind.video', defaultMessage: 'Video' },
  shortVideo: { id: 'embeddedNote.kind.shortVideo', defaultMessage: 'Short video' },
  zap: { id: 'embeddedNote.kind.zap', defaultMessage: 'Zap' },
  zapReceipt: { id: 'embeddedNote.kind.zapReceipt', defaultMessage: 'Zap receipt' },
  highlight: { id: 'embeddedNote.kind.highlight', defaultMessage: 'Highlight' },
  relayList: { id: 'embeddedNote.kind.relayList', defaultMessage: 'Relay list' },
  peopleList: { id: 'embeddedNote.kind.peopleList', defaultMessage: 'People list' },
  badge: { id: 'embeddedNote.kind.badge', defaultMessage: 'Badge' },
  article: { id: 'embeddedNote.kind.article', defaultMessage: 'Article' },
  articleDraft: { id: 'embeddedNote.kind.articleDraft', defaultMessage: 'Article draft' },
  publication: { id: 'embeddedNote.kind.publication', defaultMessage: 'Publication' },
  publicationSection: { id: 'embeddedNote.kind.publicationSection', defaultMessage: 'Publication section' },
  podcast: { id: 'embeddedNote.kind.podcast', defaultMessage: 'Podcast' },
  podcastTrailer: { id: 'embeddedNote.kind.podcastTrailer', defaultMessage: 'Podcast trailer' },
  listing: { id: 'embeddedNote.kind.listing', defaultMessage: 'Listing' },
  repository: { id: 'embeddedNote.kind.repository', defaultMessage: 'Repository' },
  calendarEvent: { id: 'embeddedNote.kind.calendarEvent', defaultMessage: 'Calendar event' },
  ebook: { id: 'embeddedNote.kind.ebook', defaultMessage: 'Ebook' },
  playlist: { id: 'embeddedNote.kind.playlist', defaultMessage: 'Playlist' },
  magazine: { id: 'embeddedNote.kind.magazine', defaultMessage: 'Magazine' },
  music: { id: 'embeddedNote.kind.music', defaultMessage: 'Music' },
  magicDeck: { id: 'embeddedNote.kind.magicDeck', defaultMessage: 'Magic deck' },
  treasure: { id: 'embeddedNote.kind.treasure', defaultMessage: 'Treasure' },
  magazineIssue: { id: 'embeddedNote.kind.magazineIssue', defaultMessage: 'Magazine issue' },
});

export interface EventKindLabel {
  readonly label: MessageDescriptor;
  readonly icon?: LucideIcon;
}

const kindLabel = (name: keyof typeof MESSAGES, icon?: LucideIcon): EventKindLabel => ({
  label: MESSAGES[name],
  ...(icon && { icon }),
});

const EVENT_KIND_LABELS: Readonly<Record<number, EventKindLabel>> = {
  0: kindLabel('profile', Users),
  3: kindLabel('followList', Users),
  6: kindLabel('repost'),
  8: kindLabel('badgeAward', Users),
  16: kindLabel('repost'),
  20: kindLabel('photo', Image),
  21: kindLabel('video', Film),
  22: kindLabel('shortVideo', Film),
  8333: kindLabel('zap', Zap),
  9735: kindLabel('zapReceipt', Zap),
  9802: kindLabel('highlight', FileText),
  10002: kindLabel('relayList', Server),
  30000: kindLabel('peopleList', Users),
  30009: kindLabel('badge', Users),
  30023: kindLabel('article', FileText),
  30024: kindLabel('articleDraft', FileText),
  30040: kindLabel('publication', FileText),
  30041: kindLabel('publicationSection', FileText),
  30054: kindLabel('podcast', Music),
  30055: kindLabel('podcastTrailer', Music),
  30402: kindLabel('listing', FileText),
  30617: kindLabel('repository', FolderGit2),
  31922: kindLabel('calendarEvent', FileText),
  31923: kindLabel('calendarEvent', FileText),
  33953: kindLabel('ebook', FileText),
  34139: kindLabel('playlist', Music),
  34236: kindLabel('shortVideo', Film),
  34609: kindLabel('magazine', FileText),
  36787: kindLabel('music', Music),
  37381: kindLabel('magicDeck', Layers),
  37516: kindLabel('treasure', Layers),
  39089: kindLabel('peopleList', Users),
  39731: kindLabel('magazineIssue', FileText),
};

export const eventKindLabel = (kind: number): EventKindLabel | undefined => EVENT_KIND_LABELS[kind];
