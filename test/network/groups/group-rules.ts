// Groups that a relay manages (NIP-29). It signs their metadata and member lists, carries out the admins' requests, and
// refuses what a user isn't allowed to do.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { getPublicKey } from 'nostr-tools/pure';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { type Tags, tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { signFast } from '../../compiled-engine.ts';
import type { EventShelf, HouseRules, Logins } from '../house-rules.ts';

export interface Group {
  readonly id: string;
  /** The tags of its metadata, without the id. */
  readonly tags: Tags;
  /** Each member's roles, such as admin, moderator or bot. */
  readonly members: ReadonlyMap<string, readonly string[]>;
  /**
   * Invite codes. Joining doesn't remove a code, so several users can join with the same one.
   */
  readonly codes: ReadonlySet<string>;
  /**
   * The `e` and `a` tags of the last request to pin, as they were.
   */
  readonly pins: Tags;
  /** Who is in the group's call. */
  readonly callers: readonly string[];
}

/** A user's role on the whole relay (NIP-43). */
export type RelayRole = 'owner' | 'admin' | 'member';

export interface GroupRulesOptions {
  readonly secretKey: Uint8Array;
  /** Additional fields of the relay's information document (NIP-11). */
  readonly about: Readonly<Record<string, unknown>>;
  /**
   * The people at the start. `admit` adds others to the copy in `GroupRules` and leaves this map
   * as it is.
   */
  readonly people: ReadonlyMap<string, RelayRole>;
  /** Who may create groups. Default: the relay's owner and admins. */
  readonly mayFound?: (role: RelayRole | undefined) => boolean;
  /** Returns a new group's metadata for the tags of the request. */
  readonly describe?: (request: Tags) => Tags;
}

/** The kinds of requests to change a group. */
export const ASK = {
  put: 9_000,
  remove: 9_001,
  edit: 9_002,
  deleteEvent: 9_005,
  found: 9_007,
  end: 9_008,
  invite: 9_009,
  pin: 9_010,
  join: 9_021,
  leave: 9_022,
} as const;
const EDIT_MESSAGE_KIND = 40_003;
const RELAY_MEMBERS_KIND = 13_534;
const RELAY_JOIN_KIND = 28_934;

type Role = 'admin' | 'moderator';
/**
 * `found`, `join` and `leave` are missing here because `refuseEvent` decides about them before it
 * gets to these rights.
 */
const RIGHTS: Readonly<Record<Role, readonly number[]>> = {
  admin: [ASK.put, ASK.remove, ASK.edit, ASK.deleteEvent, ASK.end, ASK.invite, ASK.pin],
  moderator: [ASK.remove, ASK.deleteEvent, ASK.pin],
};
const ROLES = [
  ['role', 'admin', 'Adds and removes people, and changes everything here'],
  ['role', 'moderator', 'Keeps the conversation tidy'],
  ['role', 'bot', 'A program, not a person'],
];
const isStaffRole = (role: string): role is Role => role in RIGHTS;

/** The events with which the relay describes a group, by kind. */
const STATE: Readonly<Record<number, (group: Group) => Tags>> = {
  // These functions return the tags without `d`, which `#keep` puts in front. They must depend on
  // nothing but the group, because `#keep` compares their results before and after a change.
  39_000: ({ tags }) => tags,
  // Lists staff only. A member with the roles `admin` and `bot` appears with `admin`, and one who
  // is just a `bot` doesn't appear.
  39_001: ({ members }) =>
    [...members].flatMap(([pubkey, roles]) =>
      roles.some(isStaffRole) ? [['p', pubkey, ...roles.filter(isStaffRole)]] : [],
    ),
  39_002: ({ members }) => [...members].map(([pubkey, roles]) => ['p', pubkey, ...roles]),
  39_003: () => ROLES,
  39_004: ({ callers }) => callers.map((pubkey) => ['participant', pubkey]),
  39_005: ({ pins }) => pins,
};
/** Everybody may read these events of a private group. */
const PUBLIC_STATE: readonly number[] = [39_000, 39_001, 39_003];
/** Users may read these events about their own membership in any group. */
const MEMBERSHIP: readonly number[] = [ASK.put, ASK.remove];

/**
 * Its collections are shared by the groups made from it, so a change must replace them and not
 * write into them.
 */
export const NEW_GROUP: Omit<Group, 'id'> = {
  tags: [],
  members: new Map(),
  codes: new Set(),
  pins: [],
  callers: [],
};

/**
 * `refuseEvent` judges a request and `follow` carries it out without judging again, so the order
 * matters. `refuseRequest` judges filters, and `mayRead` judges single events. A `Group` is
 * replaced as a whole on each change, and `#keep` is where it is stored and where the events about
 * the change are published.
 */
export class GroupRules implements HouseRules {
  readonly #relay: EventShelf;
  readonly #options: GroupRulesOptions;
  readonly #pubkey: string;
  readonly #groups = new Map<string, Group>();
  /** When the relay last described each thing, in seconds, so that the next event about it is newer. */
  readonly #saidSecs = new Map<string, number>();
  #people: ReadonlyMap<string, RelayRole>;
  /**
   * A field and not a method, so that other code can put its own handler here. Until then, it
   * returns false for each request.
   */
  answerHttp: (request: IncomingMessage, response: ServerResponse) => boolean = () => false;

  constructor(relay: EventShelf, options: GroupRulesOptions) {
    this.#relay = relay;
    this.#options = options;
    this.#pubkey = getPublicKey(options.secretKey);
    this.#people = options.people;
    // Must stay last, because it signs and publishes with the fields that are set above.
    this.#sayWhoIsHere();
  }

  /**
   * `about` is spread last, so its fields replace the ones above if they have the same name.
   */
  get information(): Readonly<Record<string, unknown>> {
    return {
      supported_nips: [1, 9, 11, 29, 40, 42, 43, 50],
      self: this.#pubkey,
      ...this.#options.about,
    };
  }

  get groups(): ReadonlyMap<string, Group> {
    return this.#groups;
  }

  get people(): ReadonlyMap<string, RelayRole> {
    return this.#people;
  }

  /**
   * Copies each tag, so that the signed event shares no array with a group's state.
   */
  sign(kind: number, tags: Tags, content = '', created_at = nowSecs()): NostrEvent {
    const copy = tags.map((tag) => [...tag]);
    return signFast({ kind, tags: copy, content, created_at }, this.#options.secretKey, this.#pubkey);
  }

  /** Publishes an event signed by the relay. */
  say(kind: number, tags: Tags, { about, atSecs = nowSecs(), content }: SayOptions = {}): void {
    // An event with a `d` tag is counted by kind and address, such as `39000 quayside`. Callers
    // pass `about` where events of different kinds are about the same thing.
    const thing = about ?? `${kind} ${tagValue(tags, 'd') ?? ''}`;
    // Clients keep the newest of such events, and the time has a resolution of one second. If the
    // last one was said at 100 and the clock still shows 100, this one gets 101, and another in
    // that second gets 102.
    const createdSecs = Math.max(atSecs, (this.#saidSecs.get(thing) ?? 0) + 1);
    this.#saidSecs.set(thing, createdSecs);
    this.#relay.add(this.sign(kind, tags, content, createdSecs));
  }

  admit(pubkey: string, role: RelayRole = 'member'): void {
    // Makes a new map, so that one handed out earlier by `people` doesn't change. For somebody who
    // is already in it, the new role replaces the old one.
    this.#people = new Map([...this.#people, [pubkey, role]]);
    this.#sayWhoIsHere();
  }

  /**
   * Makes a group without asking `refuseEvent`. After the state, each member gets an event of
   * their own, which `mayRead` shows them even in a private group.
   */
  found(group: Group, atSecs?: number): void {
    this.#keep(group, atSecs);
    for (const [pubkey, roles] of group.members) this.#sayMembership(ASK.put, group.id, pubkey, roles, atSecs);
  }

  /** Changes a group without a request. */
  change(id: string, change: Partial<Group>): void {
    // An unknown id is ignored. The polling of calls depends on that, because a group may end
    // while its room is still being watched.
    const group = this.#groups.get(id);
    if (group) this.#keep({ ...group, ...change });
  }

  /**
   * The whole group is stored as it was passed, so it must be the current one. An older copy would
   * undo the changes made since. The roles of somebody who is already a member are replaced, by
   * none if `roles` is missing.
   */
  letIn(group: Group, pubkey: string, roles: readonly string[] = []): void {
    this.#keep({ ...group, members: new Map([...group.members, [pubkey, roles]]) });
    this.#sayMembership(ASK.put, group.id, pubkey, roles);
  }

  /**
   * Returns the reason for a refusal, or undefined if the event is allowed. The checks build on
   * each other: first the kind, then that there is one group, then that this group exists, and
   * last what the user may do in it.
   */
  refuseEvent(event: NostrEvent): string | undefined {
    const { kind, pubkey, tags } = event;
    if (kind in STATE || kind === RELAY_MEMBERS_KIND) return 'blocked: only this relay says that';
    const ids = tagValues(tags, 'h');
    if (ids.length > 1) return 'invalid: a message belongs to one group';
    const [id] = ids;
    // An event without a group is none of this class's business, unless its kind is a request to a
    // group (9,000 to 9,022).
    if (id === undefined) return kind >= ASK.put && kind <= ASK.leave ? 'invalid: which group?' : undefined;
    // Must come before the lookup below, which would refuse the id of a group that doesn't exist
    // yet.
    if (kind === ASK.found) return this.#refuseNewGroup(id, pubkey);
    const group = this.#groups.get(id);
    if (!group) return 'invalid: there is no such group here';
    if (kind === ASK.join) return refuseJoin(group, event);
    if (kind === ASK.leave) return group.members.has(pubkey) ? undefined : 'invalid: you are no member';
    // Join and leave are dealt with above, so 9,000 to 9,020 are the work of staff, and the rest
    // are messages.
    return kind >= ASK.put && kind < ASK.join ? this.#refuseWork(group, event) : this.#refuseMessage(group, event);
  }

  refuseRequest(filters: readonly NostrFilter[], logins: Logins): string | undefined {
    // An id without a group counts as open, so asking for it isn't refused.
    const isClosed = (id: string) => {
      const group = this.#groups.get(id);
      return group && (isMarked(group, 'private') || isMarked(group, 'hidden')) && !this.isInside(group, ...logins);
    };
    // A filter is locked if it names groups and all of them are closed to the user. If one is
    // open, the request goes through, and `mayRead` sorts out the events. Filters for just the
    // kinds 9,000 and 9,001 also pass, so that somebody who was removed can find out.
    const isLocked = filters.some(
      ({ kinds, '#h': ids = [] }) =>
        ids.length > 0 && ids.every(isClosed) && !kinds?.every((kind) => MEMBERSHIP.includes(kind)),
    );
    if (!isLocked) return undefined;
    // Somebody without a login is told to log in, since that may help. For others, it wouldn't.
    return logins.size === 0 ? 'auth-required: only members read this' : 'restricted: only members read this';
  }

  mayRead(event: NostrEvent, logins: Logins): boolean {
    const { kind, pubkey, tags } = event;
    // These events contain invite codes.
    if (kind === RELAY_JOIN_KIND) return false;
    // The relay's events about a group name it in `d`, others in `h`. What belongs to no known
    // group may be read by everybody.
    const group = this.#groups.get(tagValue(tags, kind in STATE ? 'd' : 'h') ?? '');
    if (!group) return true;
    // These events can contain invite codes too, so being a member isn't enough: just the author
    // and the group's staff see them. This must come before the check of `isInside`.
    if (kind === ASK.invite || kind === ASK.join) {
      return logins.has(pubkey) || [...logins].some((login) => this.roleOf(group, login));
    }
    if (this.isInside(group, ...logins)) return true;
    // Somebody who was removed is no longer inside, but must be able to read the event that says
    // so.
    if (MEMBERSHIP.includes(kind) && tagValues(tags, 'p').some((named) => logins.has(named))) return true;
    // For outsiders, a hidden group shows nothing, a private one shows its metadata, its staff and
    // the known roles but not its members, and any other group shows everything.
    return !isMarked(group, 'hidden') && (!isMarked(group, 'private') || PUBLIC_STATE.includes(kind));
  }

  /**
   * Expects an event that `refuseEvent` has let through, because it checks no rights itself.
   */
  follow(event: NostrEvent): void {
    const { kind, pubkey, tags } = event;
    const id = tagValue(tags, 'h') ?? '';
    if (kind === ASK.found) {
      const metadata = this.#options.describe?.(tags) ?? [];
      // Whoever asks for the group becomes its first member and admin. Without `describe`, the
      // group has no metadata until an edit.
      this.found({ ...NEW_GROUP, id, tags: metadata, members: new Map([[pubkey, ['admin']]]) });
      return;
    }
    const group = this.#groups.get(id);
    if (!group) return;
    // `['p', key, 'admin']` becomes the key with `['admin']`. Without a role, the list is empty,
    // which means a plain member.
    const named = tags.filter((tag) => tag[0] === 'p').map(([, key = '', ...roles]) => [key, roles] as const);
    switch (kind) {
      case ASK.put:
        // For an existing member, the named roles replace the old ones. Naming an admin without a
        // role takes the role away.
        this.#keep({ ...group, members: new Map([...group.members, ...named]) });
        this.#noteMembership(event, named);
        break;
      case ASK.remove:
        this.#keep({ ...group, members: without(group.members, ...named.map(([key]) => key)) });
        this.#noteMembership(event, named);
        break;
      case ASK.edit:
        // Replaces all metadata, so a tag that the request leaves out is lost. `h` is just the
        // address of the request, and `#keep` adds `d`.
        this.#keep({ ...group, tags: tags.filter(([name]) => name !== 'h' && name !== 'd') });
        break;
      case ASK.deleteEvent:
        for (const target of this.#targetsOf(event)) this.#relay.remove(target);
        break;
      case ASK.end:
        this.#end(group, event);
        break;
      case ASK.invite:
        // No function in `STATE` uses the codes, so this stores them without publishing anything.
        this.#keep({ ...group, codes: new Set([...group.codes, ...tagValues(tags, 'code')]) });
        break;
      case ASK.pin:
        // Replaces the earlier pins. A request without `e` and `a` tags removes them all.
        this.#keep({ ...group, pins: tags.filter(([name]) => name === 'e' || name === 'a') });
        break;
      case ASK.join:
        // Without an invite code, a request to join a private group waits for an admin.
        if (hasCode(group, event) || !isMarked(group, 'private')) this.letIn(group, pubkey);
        break;
      case ASK.leave:
        this.#keep({ ...group, members: without(group.members, pubkey) });
        // The user's own event has the kind `leave`. Clients that look for the newest put or
        // remove need this one from the relay.
        this.#sayMembership(ASK.remove, id, pubkey);
        break;
      default:
    }
  }

  /**
   * A user's role in the group. The relay's owner and admins are admins of every group, except for other users'
   * conversations.
   */
  roleOf(group: Group, pubkey: string): Role | undefined {
    const roles = group.members.get(pubkey) ?? [];
    // In a conversation, the role on the relay counts for nothing, so its owner is an outsider
    // there unless they are a member.
    const relayRole = isConversation(group) ? undefined : this.#people.get(pubkey);
    if (roles.includes('admin') || relayRole === 'owner' || relayRole === 'admin') return 'admin';
    return roles.includes('moderator') ? 'moderator' : undefined;
  }

  /**
   * Whether one of the users may read the group. The relay's owner and admins may, except for other users'
   * conversations.
   */
  isInside(group: Group, ...pubkeys: readonly string[]): boolean {
    // Without any pubkey the result is false, which is how a reader without a login is treated.
    return pubkeys.some((pubkey) => group.members.has(pubkey) || this.roleOf(group, pubkey) !== undefined);
  }

  #refuseNewGroup(id: string, pubkey: string): string | undefined {
    const role = this.#people.get(pubkey);
    // The default applies if there is no `mayFound`. If it exists and returns false, `??` keeps
    // that answer.
    const mayFound = this.#options.mayFound?.(role) ?? (role === 'owner' || role === 'admin');
    if (!mayFound) return 'restricted: only those who run this relay can add groups';
    if (!/^[\w-]{1,64}$/.test(id)) return 'invalid: an id has letters, digits and dashes';
    return this.#groups.has(id) ? 'invalid: there is another group with this id' : undefined;
  }

  #refuseWork(group: Group, event: NostrEvent): string | undefined {
    const { kind, pubkey, tags } = event;
    const targets = this.#targetsOf(event);
    // Being an admin in one group gives no power over another's messages: each target must carry
    // this group's id.
    if (targets.some((target) => tagValue(target.tags, 'h') !== group.id))
      return 'restricted: that is not in this group';
    // The length matters, because `every` is true for an empty list. Without it, a deletion that
    // finds no event would pass as the member's own.
    const isOwn = targets.length > 0 && targets.every((target) => target.pubkey === pubkey);
    // Members need no role to delete what they wrote, so this comes before the check of rights.
    if (kind === ASK.deleteEvent && isOwn && group.members.has(pubkey)) return undefined;
    const role = this.roleOf(group, pubkey);
    if (!role || !RIGHTS[role].includes(kind)) return 'restricted: only admins can do this';
    const named = tagValues(tags, 'p');
    // `roleOf` also finds the relay's owner and admins, so a moderator can't remove them either,
    // even if the group gives them no role.
    if (role === 'moderator' && named.some((each) => this.roleOf(group, each))) {
      return 'restricted: only admins can remove a moderator or an admin';
    }
    // Applies to admins too, who have passed all checks above.
    if (kind === ASK.remove && named.some((each) => this.#people.get(each) === 'owner')) {
      return 'restricted: the owner of this relay stays';
    }
    // The roles that a put request gives, which start at the third place of a `p` tag. For other
    // kinds the list is empty and passes.
    const roles = tags.flatMap(([name, , ...given]) => (kind === ASK.put && name === 'p' ? given : []));
    return roles.every((given) => ROLES.some(([, known]) => known === given))
      ? undefined
      : 'invalid: there is no such role';
  }

  #refuseMessage(group: Group, event: NostrEvent): string | undefined {
    const { kind, pubkey } = event;
    // Each of the three marks alone limits writing to those inside. `closed` isn't among them, as
    // it is about joining.
    const isForMembers = ['restricted', 'private', 'hidden'].some((mark) => isMarked(group, mark));
    if (isForMembers && !this.isInside(group, pubkey)) return 'restricted: only members can write here';
    // Stops admins too, because it comes after the check of who is inside. Unlike the marks, this
    // tag counts only with the value `true`.
    if (tagValue(group.tags, 'archived') === 'true') return 'restricted: this channel is archived';
    if (kind !== 5 && kind !== EDIT_MESSAGE_KIND) return undefined;
    const targets = this.#targetsOf(event);
    // A deletion (kind 5) of something unknown passes, because `every` below is true for an empty
    // list. An edit needs an existing message.
    if (kind === EDIT_MESSAGE_KIND && targets.length === 0) return 'invalid: there is no such message';
    const isOwn = targets.every((target) => target.pubkey === pubkey && tagValue(target.tags, 'h') === group.id);
    return isOwn ? undefined : 'restricted: this was written by somebody else';
  }

  /** The stored events that the event refers to. */
  readonly #targetsOf = ({ tags }: NostrEvent): NostrEvent[] =>
    tagValues(tags, 'e').flatMap((id) => this.#relay.find(id) ?? []);

  #keep(group: Group, atSecs?: number): void {
    // Must be read before the new group is stored, because it is what the new state is compared
    // with.
    const before = this.#groups.get(group.id);
    this.#groups.set(group.id, group);
    for (const [kind, tagsOf] of Object.entries(STATE)) {
      const tags = tagsOf(group);
      // Publishes only what differs. A new plain member changes 39,002, a new admin 39,001 too.
      // For a new group there is nothing to compare, so all six events are published.
      if (before && JSON.stringify(tags) === JSON.stringify(tagsOf(before))) continue;
      this.say(Number(kind), [['d', group.id], ...tags], { atSecs });
    }
  }

  #end(group: Group, request: NostrEvent): void {
    // Only the request itself stays, so that clients can still learn that the group has ended.
    this.#groups.delete(group.id);
    for (const event of this.#relay.events) {
      const id = tagValue(event.tags, event.kind in STATE ? 'd' : 'h');
      if (id === group.id && event.id !== request.id) this.#relay.remove(event);
    }
  }

  #sayMembership(kind: number, id: string, pubkey: string, roles: readonly string[] = [], atSecs?: number): void {
    const tags = [
      ['h', id],
      ['p', pubkey, ...roles],
    ];
    // Put and remove share one `about`, although their kinds differ. If somebody joins and is
    // removed within the same second, the removal still gets the later time.
    this.say(kind, tags, { atSecs, about: `${pubkey} in ${id}` });
  }

  /**
   * Clients use the newest event about a member. If an admin's event isn't newer than the relay's last one, the relay
   * repeats it.
   */
  #noteMembership({ created_at, kind, tags }: NostrEvent, named: readonly (readonly [string, readonly string[]])[]) {
    const id = tagValue(tags, 'h') ?? '';
    for (const [pubkey, roles] of named) {
      const thing = `${pubkey} in ${id}`;
      // If the relay's last event is from 105 and the admin's from 106, noting the time is enough.
      // If the admin's is from 100, clients would ignore it, so the relay says the same again, at
      // 106 or later.
      if (created_at > (this.#saidSecs.get(thing) ?? 0)) this.#saidSecs.set(thing, created_at);
      else this.#sayMembership(kind, id, pubkey, roles);
    }
  }

  /**
   * Publishes the full list each time, since a newer event of this kind takes the place of the
   * older one.
   */
  #sayWhoIsHere(): void {
    this.say(
      RELAY_MEMBERS_KIND,
      [...this.#people].map(([pubkey, role]) => ['member', pubkey, role]),
    );
  }
}

interface SayOptions {
  readonly content?: string;
  readonly atSecs?: number | undefined;
  /** What the event is about, if it has no address. */
  readonly about?: string;
}

/**
 * A valid code opens a closed group. In a group that isn't closed, even a wrong code does no harm,
 * and whether the user gets in at once is decided in `follow`.
 */
function refuseJoin(group: Group, request: NostrEvent): string | undefined {
  if (group.members.has(request.pubkey)) return 'duplicate: you are already a member';
  if (hasCode(group, request) || !isMarked(group, 'closed')) return undefined;
  return tagValue(request.tags, 'code')
    ? 'restricted: this invite code does not work'
    : 'restricted: you need an invite code to join';
}

/**
 * The tag's presence is enough: `['private']` has no value and still counts.
 */
export const isMarked = ({ tags }: Group, mark: string): boolean => tags.some(([name]) => name === mark);

export const isConversation = ({ tags }: Group): boolean => tagValue(tags, 't') === 'dm';

const hasCode = ({ codes }: Group, { tags }: NostrEvent): boolean =>
  tagValues(tags, 'code').some((code) => codes.has(code));

/**
 * Returns a new map and leaves the given one alone. Keys that aren't in it are ignored.
 */
function without(members: Group['members'], ...gone: readonly string[]): Group['members'] {
  return new Map([...members].filter(([pubkey]) => !gone.includes(pubkey)));
}

export const nowSecs = (): number => Math.floor(Date.now() / 1_000);
