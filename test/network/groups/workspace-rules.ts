// A workspace: a relay for one team, with channels, forums and conversations between members. Nobody else has access.
import { randomUUID } from 'node:crypto';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { type Tags, tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { compileFilter } from '../event-table.ts';
import type { EventShelf, HouseRules, Logins } from '../house-rules.ts';
import {
  ASK,
  type Group,
  GroupRules,
  type GroupRulesOptions,
  isConversation,
  isMarked,
  NEW_GROUP,
  nowSecs,
} from './group-rules.ts';

/**
 * Decides who may write and read in a workspace, and reacts to accepted events by admitting
 * members, opening conversations and posting notices. Membership of the workspace is tested here
 * first; what concerns single channels is then passed on to the group rules. `follow` doesn't
 * repeat the checks of `refuseEvent`, so an event has to pass that method before it. Notices about
 * a channel come from its state before and after the event.
 */
const PRESENCE_KIND = 20_001;
const JOIN_KIND = 28_934;
const INVITE_KIND = 28_935;
const HIDDEN_CONVERSATIONS_KIND = 30_622;
const NOTICE_KIND = 40_099;
const OPEN_CONVERSATION_KIND = 41_010;
/** Clients send their presence every 30 seconds. */
const PRESENCE_SECS = 90;

export interface JoinPolicy {
  readonly version: string;
  readonly terms_markdown: string;
  readonly privacy_markdown: string;
  readonly age_attestation_required: boolean;
}

export class WorkspaceRules implements HouseRules {
  readonly groups: GroupRules;
  /**
   * Neither joining nor claiming an invite removes its code, so one code can bring in several
   * people.
   */
  readonly codes = new Set<string>();
  /**
   * Holds the latest presence for each public key. Old ones stay here and are left out when
   * `passingEvents` reads them.
   */
  readonly #presences = new Map<string, NostrEvent>();
  /** The conversations that each user has hidden. */
  readonly #hidden = new Map<string, ReadonlySet<string>>();
  /** The terms that users accept before they join, if there are any. */
  policy: JoinPolicy | undefined;
  /**
   * Not set in this class: `makeWorkspacePages` needs finished rules, so its `answer` can be
   * assigned after construction.
   */
  answerHttp: HouseRules['answerHttp'];

  constructor(relay: EventShelf, options: Omit<GroupRulesOptions, 'mayFound' | 'describe'>) {
    // Having a role is enough to found a channel, whichever role it is.
    this.groups = new GroupRules(relay, { ...options, mayFound: (role) => role !== undefined, describe: channelTags });
  }

  get information(): Readonly<Record<string, unknown>> {
    return this.groups.information;
  }

  refuseEvent(event: NostrEvent, logins: Logins): string | undefined {
    const { kind, pubkey, tags } = event;
    if (!logins.has(pubkey)) return 'restricted: you are logged in as somebody else';
    const isMember = this.groups.people.has(pubkey);
    // Joining is judged before the membership test, because these authors aren't members yet. If
    // there are terms, even a working code is refused here: the event carries no receipt, so the
    // user has to claim the invite over HTTP.
    if (kind === JOIN_KIND) {
      if (isMember) return 'duplicate: you are already a member';
      if (this.policy) return 'restricted: open your invite link, there is something to agree to first';
      return this.codes.has(tagValue(tags, 'claim') ?? '') ? undefined : 'restricted: this invite code does not work';
    }
    if (!isMember) return 'restricted: you are not a member of this workspace';
    // The server publishes these kinds itself through `say`. Accepting them from members would let
    // them forge notices or somebody's list of hidden conversations.
    if (kind === HIDDEN_CONVERSATIONS_KIND || kind === NOTICE_KIND) return 'blocked: only this server says that';
    if (kind !== OPEN_CONVERSATION_KIND) return this.groups.refuseEvent(event);
    const named = tagValues(tags, 'p');
    // `every` is true for an empty list, so the length is tested too: a request that names nobody
    // is refused.
    const areKnown = named.length > 0 && named.every((each) => this.groups.people.has(each));
    return areKnown ? undefined : 'invalid: there is nobody of that name here';
  }

  refuseRequest(filters: readonly NostrFilter[], logins: Logins): string | undefined {
    if (!this.#isAtHome(logins)) return 'restricted: you are not a member of this workspace';
    return this.groups.refuseRequest(filters, logins);
  }

  mayRead(event: NostrEvent, logins: Logins): boolean {
    if (!this.#isAtHome(logins)) return false;
    // The people named in the request can't read it; its author can. A list of hidden
    // conversations is likewise readable just for the user in its `p` tag.
    if (event.kind === OPEN_CONVERSATION_KIND) return logins.has(event.pubkey);
    if (event.kind === HIDDEN_CONVERSATIONS_KIND) return logins.has(tagValue(event.tags, 'p') ?? '');
    return this.groups.mayRead(event, logins);
  }

  follow(event: NostrEvent): void {
    const { kind, pubkey, tags } = event;
    if (kind === JOIN_KIND) this.admit(pubkey);
    else if (kind === PRESENCE_KIND) this.#presences.set(pubkey, event);
    else if (kind === OPEN_CONVERSATION_KIND) this.openConversation([pubkey, ...tagValues(tags, 'p')]);
    else {
      const id = tagValue(tags, 'h') ?? '';
      // Has to be fetched before `groups.follow` runs, because the notices depend on the
      // difference. It also relies on a changed group being a new object: if this one were altered
      // in place, both states would look the same.
      const before = this.groups.groups.get(id);
      this.groups.follow(event);
      for (const notice of noticesOf(event, before, this.groups.groups.get(id))) this.post(id, notice);
    }
  }

  /** Recent presences, and a new invite code for staff who request one. */
  passingEvents(filters: readonly NostrFilter[], logins: Logins): readonly NostrEvent[] {
    // A filter without `kinds` doesn't count as asking, so a general subscription creates no
    // codes.
    const asksForInvite = filters.some(({ kinds }) => kinds?.includes(INVITE_KIND));
    const isStaff = [...logins].some((login) => ['owner', 'admin'].includes(this.groups.people.get(login) ?? ''));
    const passing = [
      ...[...this.#presences.values()].filter(({ created_at }) => created_at > nowSecs() - PRESENCE_SECS),
      ...(asksForInvite && isStaff ? [this.groups.sign(INVITE_KIND, [['claim', this.makeCode()]])] : []),
    ];
    const matchers = filters.map(compileFilter);
    // An event that matches several filters is still returned once.
    return passing.filter((event) => matchers.some((matches) => matches(event)));
  }

  makeCode(): string {
    // Takes the hex digits before the UUID's first dash, such as `3f2a9c10`.
    const code = randomUUID().slice(0, 8);
    this.codes.add(code);
    return code;
  }

  /** Adds a new member to all open channels. */
  admit(pubkey: string): void {
    this.groups.admit(pubkey);
    for (const group of this.groups.groups.values()) {
      // Conversations are skipped as well, since `openConversation` marks them with both tags.
      if (isMarked(group, 'private') || isMarked(group, 'hidden')) continue;
      this.groups.letIn(group, pubkey);
      this.post(group.id, { type: 'member_joined', target: pubkey });
    }
  }

  /** Returns the existing conversation if these users already have one. */
  openConversation(pubkeys: readonly string[], atSecs?: number): string {
    // The first key is the user who opens the conversation. A set keeps the order of insertion, so
    // users who also name themselves stay in front: a, b, a becomes a, b.
    const people = [...new Set(pubkeys)];
    // Equal size and full inclusion together mean the same set of people. A conversation of three
    // isn't found for two of them.
    const known = [...this.groups.groups.values()].find(
      (group) =>
        isConversation(group) &&
        group.members.size === people.length &&
        people.every((pubkey) => group.members.has(pubkey)),
    );
    if (known) {
      // Shows the conversation again to the user who opened it. Others who have hidden it keep it
      // hidden.
      this.hideConversation(people[0] ?? '', known.id, false);
      return known.id;
    }
    const id = randomUUID();
    const tags = [['t', 'dm'], ['hidden'], ['private'], ...people.map((pubkey) => ['p', pubkey])];
    this.groups.found({ ...NEW_GROUP, id, tags, members: new Map(people.map((pubkey) => [pubkey, []])) }, atSecs);
    this.post(id, { type: 'dm_created', actor: people[0] }, atSecs);
    return id;
  }

  hideConversation(pubkey: string, id: string, isHidden = true): void {
    // Taking the id out first prevents duplicates when a conversation is hidden twice.
    const others = [...(this.#hidden.get(pubkey) ?? [])].filter((other) => other !== id);
    const hidden = isHidden ? [...others, id] : others;
    // The lists can differ by this one id at most, so equal sizes mean that nothing changed.
    // Hiding b while a and b are hidden gives 2 and 2, and nothing is published.
    if (hidden.length === (this.#hidden.get(pubkey)?.size ?? 0)) return;
    this.#hidden.set(pubkey, new Set(hidden));
    // Publishes the complete list, not the change, so showing the last hidden conversation
    // publishes a list without `h` tags.
    this.groups.say(HIDDEN_CONVERSATIONS_KIND, [['d', pubkey], ['p', pubkey], ...hidden.map((each) => ['h', each])]);
  }

  /** Publishes a notice of the server, which clients show between the messages. */
  post(id: string, notice: Notice, atSecs?: number): void {
    // `JSON.stringify` drops undefined fields, so a removed topic is simply absent from the
    // notice.
    this.groups.say(NOTICE_KIND, [['h', id]], { atSecs, about: `notices in ${id}`, content: JSON.stringify(notice) });
  }

  #isAtHome(logins: Logins): boolean {
    // One member among the logins is enough, even if the socket is also logged in with other keys.
    return [...logins].some((login) => this.groups.people.has(login));
  }
}

interface Notice {
  readonly type: string;
  readonly actor?: string | undefined;
  readonly target?: string;
  readonly topic?: string | undefined;
  readonly visibility?: 'private' | 'open';
}

/** A new channel's metadata for the tags of the request. */
function channelTags(request: Tags): Tags {
  // A missing or unknown visibility counts as open. In the same way, channel types other than
  // `forum` become `stream` below.
  const isPrivate = tagValue(request, 'visibility') === 'private';
  return [
    ...request.filter(([name]) => name === 'name' || name === 'about'),
    ['t', tagValue(request, 'channel_type') === 'forum' ? 'forum' : 'stream'],
    [isPrivate ? 'private' : 'public'],
    ['visibility', isPrivate ? 'private' : 'open'],
    ['restricted'],
  ];
}

function noticesOf({ kind, pubkey: actor, tags }: NostrEvent, before?: Group, after?: Group): Notice[] {
  const named = tagValues(tags, 'p');
  switch (kind) {
    case ASK.found:
      return [{ type: 'channel_created', actor }];
    case ASK.put:
      // People who were already in the group cause no notice. If the group wasn't known before,
      // everybody named counts as new.
      return named.flatMap((target) => (before?.members.has(target) ? [] : [{ type: 'member_joined', actor, target }]));
    case ASK.remove:
      return named.map((target) => ({ type: 'member_left', actor, target }));
    case ASK.join:
      // Asking to join doesn't prove success, so the members after the event decide.
      return after?.members.has(actor) ? [{ type: 'member_joined', target: actor }] : [];
    case ASK.leave:
      return [{ type: 'member_left', target: actor }];
    case ASK.deleteEvent:
      return [{ type: 'message_deleted', actor }];
    case ASK.edit:
      // One edit can change several things and then gives several notices, each with the same
      // actor.
      return before && after ? changesOf(before, after).map((change) => ({ ...change, actor })) : [];
    default:
      return [];
  }
}

function changesOf(before: Group, after: Group): Notice[] {
  // A tag that is missing on both sides is no change; one that was added or removed is.
  const isOther = (name: string) => tagValue(before.tags, name) !== tagValue(after.tags, name);
  const isArchived = tagValue(after.tags, 'archived') === 'true';
  const isPrivate = isMarked(after, 'private');
  return [
    ...(isOther('topic') ? [{ type: 'topic_changed', topic: tagValue(after.tags, 'topic') }] : []),
    ...(isOther('about') ? [{ type: 'purpose_changed' }] : []),
    ...(isOther('archived') ? [{ type: isArchived ? 'channel_archived' : 'channel_unarchived' }] : []),
    ...(isMarked(before, 'private') === isPrivate
      ? []
      : [{ type: 'visibility_changed', visibility: isPrivate ? ('private' as const) : ('open' as const) }]),
  ];
}
