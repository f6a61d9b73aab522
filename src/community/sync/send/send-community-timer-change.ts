import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { oweToRelays } from '#src/core/publish/owe-to-relays.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, CommunityChannel, OpenedRumorRow } from '#src/community/protocol/types.ts';

const RELAY_TIMEOUT_MS = 8_000;

type NoticeChannel = Pick<CommunityChannel, 'idHex' | 'current'>;

/** Stores rows on this device and shows them. */
export type StoreChannelRows = (
  communityId: CommunityId,
  rows: readonly OpenedRumorRow[],
  options: { readonly local: true },
) => Promise<unknown>;

/**
 * Posts a notice in every channel that messages are now kept for this many seconds. Only rejects if signing fails, in
 * which case nothing has been stored or sent.
 */
export async function sendCommunityTimerChange(
  pool: Pick<RelayPool, 'relay'>,
  community: Pick<Community, 'idHex' | 'relays'>,
  channels: readonly NoticeChannel[],
  signer: Pick<Signer, 'signEvent'>,
  pubkey: Pubkey,
  seconds: number,
  storeRows: StoreChannelRows,
): Promise<void> {
  const ms = nowMs();
  const timer = String(Math.max(0, Math.floor(seconds)));
  const notices: { readonly wrap: NostrEvent; readonly row: OpenedRumorRow }[] = [];
  // Sequential, because a remote signer may prompt for each.
  for (const channel of channels) notices.push(await buildNotice(channel, signer, pubkey, timer, ms));

  await storeRows(
    community.idHex,
    notices.map(({ row }) => row),
    { local: true },
  );
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  const sending = notices.map(({ wrap }) => {
    const answers = community.relays.map(async (url) => pool.relay(url).event(wrap, { signal }));
    // The members' devices count on the notice, so it is sent later even if no relay accepts it now.
    oweToRelays(wrap, community.relays, answers);
    return Promise.allSettled(answers);
  });
  await Promise.all(sending);
}

async function buildNotice(
  { idHex, current: { epoch, group } }: NoticeChannel,
  signer: Pick<Signer, 'signEvent'>,
  pubkey: Pubkey,
  timer: string,
  ms: number,
) {
  const tags = [...channelBindingTags(idHex, epoch), ['timer', timer]];
  const rumor = buildStreamRumor({ kind: TIMER_NOTICE_KIND, content: '', tags, pubkey, ms });
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, signer);
  const wrap = await wrapStreamSeal(seal, group, nowSeconds());
  const row: OpenedRumorRow = {
    rumorId: rumor.id,
    author: pubkey,
    kind: rumor.kind,
    content: rumor.content,
    tags: rumor.tags,
    ms,
    createdAt: rumor.created_at,
    wrapId: wrap.id as EventId,
    streamPk: group.pk,
    sealKind: ENCRYPTED_SEAL_KIND,
    seal,
    channelIdHex: idHex,
    epoch,
  };
  return { wrap, row };
}
