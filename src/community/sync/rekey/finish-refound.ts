// The steps after a new root has been announced. Each is recorded when complete, so that the device can continue after
// a reload.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { canViewChannel } from '#src/community/protocol/rules/channel-access.ts';
import type { ChannelKey, Community, ControlState } from '#src/community/protocol/types.ts';
import { carryGuestbook } from './carry-guestbook.ts';
import { communityNow } from './community-now.ts';
import { forgetKeptWraps } from './kept-wraps.ts';
import { withChannelKeys } from './key-locks.ts';
import { noteReadCut } from './read-cut-records.ts';
import { type RefoundJournal, saveRefoundJournal } from './refound-journal.ts';
import { adoptOwnKeys } from './rekey-channel.ts';
import { findOwnChannelRotations, rotateChannelKey } from './rotate-channel-key.ts';
import type { KeyAccess, RefoundRequest } from './types.ts';

const TEXTS = messageDescriptorMap({
  linksDead: { id: 'useRekey.linksDead.title', defaultMessage: 'Your invite links no longer work' },
  linksDeadHint: {
    id: 'useRekey.linksDead.description',
    defaultMessage:
      'The keys have changed to lock somebody out, who could have come back by them. Make a new link to invite people.',
  },
  linksStale: { id: 'useRekey.linksStale.title', defaultMessage: 'Live invite links may serve the old keys' },
  linksStaleHint: {
    id: 'useRekey.linksStale.description',
    defaultMessage:
      "The keys have changed, but your invite links couldn't be renewed. Open the community again to retry: until then whoever joins by them can't read new messages.",
  },
});
const CHANNELS_ABREAST = 4;
const LINK_TRIES = 3;

export interface Founding {
  /** The community under the replaced root, and under the new one. */
  readonly prior: Community;
  readonly next: Community;
  readonly state: ControlState;
  readonly journal: RefoundJournal;
}

export async function finishRefound(
  access: KeyAccess,
  { journal: begun, next, prior, state }: Founding,
  onProgress: NonNullable<RefoundRequest['onProgress']>,
): Promise<void> {
  const self = access.user.pubkey;
  let journal = begun;
  const note = (done: Partial<RefoundJournal>) => {
    journal = { ...journal, ...done };
    saveRefoundJournal(self, next.idHex, journal);
  };

  // Moved immediately, because removed members may have the form's key. If this fails, staff devices try again.
  const movingForm = access.moveApplyForm(communityNow(access, next.idHex) ?? next).catch(() => {});

  if (!journal.guestbook) {
    const report = (done: number, total: number) => onProgress({ step: 'guestbook', done, total });
    report(0, 0);
    const isWritten = await carryGuestbook(access, prior, next, state, journal, report).then(
      () => true,
      () => false, // Members stay members in the meantime. The next visit tries again.
    );
    if (isWritten) {
      note({ guestbook: true });
      await forgetKeptWraps(next.idHex);
    }
  }

  await withChannelKeys(access, prior, () =>
    rotateChannels(access, prior, state, journal, (done, total) => onProgress({ step: 'channels', done, total })),
  );

  if (!journal.links) {
    if (journal.exclude.length > 0) await endLinks(access, next);
    else {
      onProgress({ step: 'links' });
      await refreshLinks(access, next);
    }
    note({ links: true });
  }

  onProgress({ step: 'saving' });
  await movingForm;
  await noteReadCut(self, next.idHex, journal.exclude);
  if (journal.guestbook) note({ finished: true });
}

/** Members who were removed with the old root also had these keys. */
async function rotateChannels(
  access: KeyAccess,
  prior: Community,
  state: ControlState,
  { channelBase, exclude, recipients }: RefoundJournal,
  onProgress: (done: number, total: number) => void,
): Promise<void> {
  const { changeList, pool, user } = access;
  const idOf = ({ id }: ChannelKey) => bytesToHex(id) as ChannelId;
  // Skips channels whose key was replaced in the meantime or is newer, because the removed members don't have it.
  const held = (communityNow(access, prior.idHex)?.privateChannels ?? prior.privateChannels).filter(
    (channel) => channelBase[idOf(channel)] === String(channel.epoch),
  );
  if (held.length === 0) return;
  const earlier = await findOwnChannelRotations(pool, prior, held, user.pubkey);
  const mayView = (member: Pubkey, channelId: ChannelId) =>
    member === user.pubkey || canViewChannel(state.roster, state.ownerHex, member, channelId);
  const removed = [...new Set([...exclude, ...state.banned])];
  let done = 0;
  const renewed = await mapAbreast(held, CHANNELS_ABREAST, async (channel) => {
    const channelId = idOf(channel);
    const readers = recipients.filter((member) => !removed.includes(member) && mayView(member, channelId));
    const rotation = {
      community: prior,
      state,
      channel,
      recipients: readers,
      removed,
      earlier: earlier.get(channelId),
    };
    const next = await rotateChannelKey(access, rotation);
    onProgress(++done, held.length);
    return next;
  });
  await adoptOwnKeys(changeList, prior.idHex, renewed);
}

async function endLinks({ hasInviteLinks, renewInviteLinks }: KeyAccess, next: Community): Promise<void> {
  if (!(await hasInviteLinks(next).catch(() => false))) return;
  await renewInviteLinks(next, next.rootEpoch).catch(() => {}); // The links lead to the old keys in any case.
  toast({ title: translate(TEXTS.linksDead), description: translate(TEXTS.linksDeadHint) });
}

async function refreshLinks({ renewInviteLinks }: KeyAccess, next: Community): Promise<void> {
  for (let attempt = 1; attempt <= LINK_TRIES; attempt++) {
    try {
      return await renewInviteLinks(next);
    } catch {
      // Tries once more before telling the user.
    }
  }
  toast({
    title: translate(TEXTS.linksStale),
    description: translate(TEXTS.linksStaleHint),
    variant: 'destructive',
  });
}
