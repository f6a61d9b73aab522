// The reasons why joining a community can fail. Screens show the message, and handle some classes specially.
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { InviteError } from '#src/community/protocol/invites/invite-error.ts';

const TEXTS = messageDescriptorMap({
  banned: {
    id: 'useCommunityActions.banned',
    defaultMessage: "You're banned from this community and can't rejoin.",
  },
  dissolved: {
    id: 'useCommunityActions.dissolved',
    defaultMessage: 'This community was dissolved by its owner and can no longer be joined.',
  },
  blocked: { id: 'useCommunityActions.blocked', defaultMessage: 'This community is unavailable in OSTREL.' },
  controlUnreadable: {
    id: 'useCommunityActions.controlUnreadable',
    defaultMessage: "Couldn't verify your access to this community. Please try again.",
  },
  unvouched: {
    id: 'useCommunityActions.unvouched',
    defaultMessage:
      'Nobody who runs this community has signed for this invite link yet. Whoever made it could lead you into a copy of the community and read what you write there. Join only if you trust them.',
  },
  notFound: {
    id: 'useCommunityActions.inviteNotFound',
    defaultMessage: "Couldn't find that invite on its relays.",
  },
  silent: {
    id: 'useCommunityActions.inviteRelaysSilent',
    defaultMessage: "The relays of this invite don't answer. Check your connection and try again.",
  },
});

/** No member who may rotate the community's keys has signed for those in the link, so they may be someone else's. */
export class UnvouchedRootError extends Error {
  override readonly name = 'UnvouchedRootError';
  constructor() {
    super(translate(TEXTS.unvouched));
  }
}

/** None of the relays can be reached, so it isn't known whether they have the invite. */
export class InviteRelaysSilentError extends Error {
  override readonly name = 'InviteRelaysSilentError';
  constructor() {
    super(translate(TEXTS.silent));
  }
}

/** None of the queried relays has the invite. */
export class InviteNotFoundError extends Error {
  override readonly name = 'InviteNotFoundError';
  constructor() {
    super(translate(TEXTS.notFound));
  }
}

export class BannedFromCommunityError extends Error {
  override readonly name = 'BannedFromCommunityError';
  constructor() {
    super(translate(TEXTS.banned));
  }
}

export class DissolvedCommunityError extends Error {
  override readonly name = 'DissolvedCommunityError';
  constructor() {
    super(translate(TEXTS.dissolved));
  }
}

export class BlockedCommunityError extends Error {
  override readonly name = 'BlockedCommunityError';
  constructor() {
    super(translate(TEXTS.blocked));
  }
}

/** The message comes from `relayUsabilityProblem`. */
export class UnusableRelaysError extends Error {
  override readonly name = 'UnusableRelaysError';
}

/** It isn't known whether the user may join. Another attempt may succeed. */
export class ControlUnreadableError extends Error {
  override readonly name = 'ControlUnreadableError';
  constructor() {
    super(translate(TEXTS.controlUnreadable));
  }
}

const TERMINAL = [
  BannedFromCommunityError,
  DissolvedCommunityError,
  BlockedCommunityError,
  UnusableRelaysError,
  InviteError,
];

/** Whether retrying is pointless. */
export const isTerminalJoinError = (error: unknown): error is Error => TERMINAL.some((type) => error instanceof type);
