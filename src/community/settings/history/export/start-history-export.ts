// Exports what this device has of a community into one file: messages, the profiles of their authors, pictures and
// files.
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { formerGuestbooksReady, givenSoFar } from '#src/community/sync/control/planes/former-guestbooks.ts';
import { fillGuestbookAddresses } from '#src/community/sync/store/guestbook-addresses.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { communityMessageRules } from '#src/community/view/community-message-rules.ts';
import { rulesOfChannel } from '#src/community/view/rules-of-channel.ts';
import { EmbedBudget, type EmbeddedAsset, fetchEmbeddedAsset, type MediaAccess } from './fetch-embedded-asset.ts';
import { type HistoryExportFile, historyExportFileName, HTML_TYPE } from './history-export-file.ts';
import { renderHistoryExportHtml } from './page/render-export-html.ts';
import { readChannel } from './read-channel.ts';
import { readProfiles } from './read-profiles.ts';
import type {
  DataUri,
  ExportChannel,
  ExportProfile,
  HistoryExportChoice,
  HistoryExportModel,
  PendingAttachment,
} from './types.ts';
import { writeDocument } from './write-document.ts';

/** Files come from many servers, some of which are slow. */
const FILES_AT_ONCE = 6;

export interface HistoryExportRequest extends HistoryExportChoice {
  readonly community: Community;
  readonly state: ControlState;
  /** When the community was dissolved. Moderation after that doesn't count. */
  readonly dissolvedAtMs?: number | undefined;
  readonly viewer: Pubkey | undefined;
  readonly nostr: Pick<RelayPool, 'query'>;
  readonly media: MediaAccess;
}

export interface HistoryExportProgress {
  readonly phase: 'channels' | 'profiles' | 'assets' | 'writing';
  readonly done: number;
  readonly total: number;
  /** The name of the channel that is being read. */
  readonly channelName?: string;
}

export type HistoryExportState =
  | { readonly status: 'running'; readonly progress: HistoryExportProgress }
  | { readonly status: 'ready'; readonly file: HistoryExportFile }
  | { readonly status: 'failed'; readonly error: unknown };

/** Doesn't report anything after it was released. */
export function startHistoryExport(
  request: HistoryExportRequest,
  onChange: (state: HistoryExportState) => void,
): Release {
  const ending = new AbortController();
  const report = (state: HistoryExportState) => {
    if (!ending.signal.aborted) onChange(state);
  };
  exportHistory(request, ending.signal, (progress) => report({ status: 'running', progress })).then(
    (file) => report({ status: 'ready', file }),
    (error: unknown) => report({ status: 'failed', error }),
  );
  return () => ending.abort();
}

type Report = (progress: HistoryExportProgress) => void;

async function exportHistory(
  request: HistoryExportRequest,
  signal: AbortSignal,
  report: Report,
): Promise<HistoryExportFile> {
  const { community, embedsMedia, nostr, state } = request;
  const { channels, pending } = await readChannels(request, signal, report);
  report({ phase: 'profiles', done: 0, total: 1 });
  const authors = [...new Set(channels.flatMap(({ messages }) => messages.map(({ author }) => author)))];
  const people = await readProfiles(nostr, authors, signal);
  const { icon, profiles } = embedsMedia
    ? await embedMedia(request, people, pending, signal, report)
    : leaveMediaOut(people, pending);
  const model: HistoryExportModel = {
    communityName: state.metadata?.name || community.name,
    communityIdHex: community.idHex,
    generatedAtMs: nowMs(),
    icon,
    profiles: Object.fromEntries(profiles.map((profile) => [profile.pubkey, profile])),
    channels,
  };
  report({ phase: 'writing', done: 0, total: 1 });
  return {
    name: historyExportFileName(model),
    content: await writeDocument(renderHistoryExportHtml(model), HTML_TYPE, signal),
    channelCount: channels.length,
    messageCount: channels.reduce((count, { messages }) => count + messages.length, 0),
  };
}

async function readChannels(request: HistoryExportRequest, signal: AbortSignal, report: Report) {
  const { channels: chosen, community, dissolvedAtMs, sinceMs = 0, state, viewer } = request;
  const rules = communityMessageRules(community, state, viewer, dissolvedAtMs);
  const rulesOf = await readChannelRules(request);
  const channels: ExportChannel[] = [];
  const pending: PendingAttachment[] = [];
  for (const [done, channel] of chosen.entries()) {
    signal.throwIfAborted();
    report({ phase: 'channels', done, total: chosen.length, channelName: channel.name });
    const { idHex: channelIdHex, isPrivate, name } = channel;
    const place = { communityIdHex: community.idHex, channelIdHex, channelRules: rulesOf(channel) };
    const rows = await readChannel({ ...place, rules, sinceMs, viewer }, signal);
    channels.push({ channelIdHex, name, isPrivate, messages: rows.messages });
    pending.push(...rows.pending);
  }
  return { channels, pending };
}

/** Based on the guestbook on this device, because some channels judge messages by whether their author had left. */
async function readChannelRules({ community, dissolvedAtMs, state }: HistoryExportRequest) {
  const rumors = await fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));
  await formerGuestbooksReady(community.idHex);
  const judgedMs = nowMs();
  const { given, history, timeouts } =
    rumors.length > 0
      ? deriveGuestbookState(community, rumors, state, dissolvedAtMs, judgedMs)
      : { given: undefined, history: undefined, timeouts: new Map() };
  return ({ idHex, publicUntil }: CommunityChannel) =>
    rulesOfChannel(
      community,
      state,
      idHex,
      { given: givenSoFar(community, given), history, timeouts, nowMs: judgedMs },
      publicUntil,
    );
}

interface EmbeddedMedia {
  readonly icon?: DataUri | undefined;
  readonly profiles: readonly ExportProfile[];
}

/**
 * Files beyond the size budget stay on their servers. Encrypted ones are marked as failed, because nobody could open
 * them there.
 */
async function embedMedia(
  { media, state }: HistoryExportRequest,
  people: readonly ExportProfile[],
  pending: readonly PendingAttachment[],
  signal: AbortSignal,
  report: Report,
): Promise<EmbeddedMedia> {
  const budget = new EmbedBudget();
  const total = people.filter(({ picture }) => picture).length + pending.length;
  let done = 0;
  /** Forwarded and popular pictures appear in many messages. */
  const files = new Map<string, Promise<EmbeddedAsset>>();
  const embed = async (source: Parameters<typeof fetchEmbeddedAsset>[0]) => {
    const name = JSON.stringify(source);
    const file = files.get(name) ?? fetchEmbeddedAsset(source, budget, media, signal);
    files.set(name, file);
    const asset = await file;
    report({ phase: 'assets', done: ++done, total });
    return asset;
  };
  report({ phase: 'assets', done, total });
  const icon = state.metadata?.icon;
  const { hash = '', key = '', nonce = '', url = '' } = isEncryptedImageRef(icon) ? icon : {};
  const encryption = { algorithm: 'aes-gcm', key, nonce, ...(hash && { ox: hash }) };
  const openedIcon = url ? await fetchEmbeddedAsset({ url, encryption }, budget, media, signal) : undefined;
  const profiles = await mapAbreast(people, FILES_AT_ONCE, async ({ picture, ...profile }) => {
    const embedded = pictureIn(picture ? await embed({ url: picture }) : undefined);
    return { ...profile, ...(embedded && { picture: embedded }) };
  });
  await mapAbreast(pending, FILES_AT_ONCE, async ({ attachment, encryption }) => {
    const { url, mime } = attachment;
    const asset = await embed({ url, mime, encryption });
    if (asset.dataUri) Object.assign(attachment, { dataUri: asset.dataUri, mime: asset.mime });
    else if (asset.failed) attachment.failed = true;
  });
  return { icon: pictureIn(openedIcon), profiles };
}

const pictureIn = (asset: EmbeddedAsset | undefined): DataUri | undefined =>
  asset?.dataUri && asset.mime.startsWith('image/') ? asset.dataUri : undefined;

function leaveMediaOut(profiles: readonly ExportProfile[], pending: readonly PendingAttachment[]): EmbeddedMedia {
  for (const { attachment, encryption } of pending) if (encryption) attachment.failed = true;
  return { profiles };
}
