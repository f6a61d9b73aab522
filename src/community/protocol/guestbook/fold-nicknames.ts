import type { Pubkey } from '#src/core/contracts/ids.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { parseAuthorityTag } from '../authority.ts';
import { GUESTBOOK_NICKNAME_KIND } from '../kinds.ts';
import type { EditionAuthority, PlainRumor } from '../types.ts';
import { admittedRumors, isNewer, targetOf } from './admitted-rumors.ts';
import { isTimeoutActive } from './fold-timeouts.ts';
import type { AdmissionContext, MemberNickname, MemberTimeout } from './types.ts';

export const MAX_NICKNAME_LENGTH = 32;
const CONTROL_CHARACTER = /\p{Cc}/u;

export interface NicknameContext extends AdmissionContext {
  readonly timeouts?: ReadonlyMap<Pubkey, Pick<MemberTimeout, 'until'>>;
  mayName(author: Pubkey, target: Pubkey, authority: EditionAuthority | undefined): boolean;
}

/** The nickname of each member as written. Nicknames that members give themselves during a time-out don't count. */
export function latestNicknames(rumors: readonly PlainRumor[], context: NicknameContext): Map<Pubkey, MemberNickname> {
  const { nowMs, timeouts } = context;
  const isTimedOut = (member: Pubkey): boolean => {
    const timeout = timeouts?.get(member);
    return timeout !== undefined && isTimeoutActive(timeout, nowMs);
  };
  const nicknames = new Map<Pubkey, MemberNickname>();
  for (const rumor of admittedRumors(rumors, [GUESTBOOK_NICKNAME_KIND], context)) {
    const { author, content, ms, rumorId, tags } = rumor;
    const target = targetOf(rumor);
    const nick = clampNickname(content);
    if (!target || nick === undefined || (author === target && isTimedOut(target))) continue;
    if (!context.mayName(author, target, parseAuthorityTag(tags))) continue;
    const nickname = { nick, ms, rumorId, author };
    if (isNewer(nickname, nicknames.get(target))) nicknames.set(target, nickname);
  }
  return new Map([...nicknames].filter(([, { nick }]) => nick));
}

/** The nicknames as displayed. */
export function foldNicknames(rumors: readonly PlainRumor[], context: NicknameContext): Map<Pubkey, MemberNickname> {
  const shown = [...latestNicknames(rumors, context)].map(
    ([member, nickname]) => [member, { ...nickname, nick: visibleName(nickname.nick) }] as const,
  );
  return new Map(shown.filter(([, { nick }]) => nick));
}

function clampNickname(content: string): string | undefined {
  return CONTROL_CHARACTER.test(content) ? undefined : Array.from(content).slice(0, MAX_NICKNAME_LENGTH).join('');
}

/** Validates a nickname that the user has typed; `undefined` if it is invalid. An empty one clears the nickname. */
export function normalizeNicknameInput(text: string): string | undefined {
  const nick = text.trim();
  return CONTROL_CHARACTER.test(nick) || Array.from(nick).length > MAX_NICKNAME_LENGTH ? undefined : nick;
}

/**
 * The nickname that the user has to write again into the guestbook of a new root; `undefined` if it is already there.
 */
export function nicknameToCarry(
  rumors: readonly PlainRumor[],
  context: NicknameContext & { readonly me: Pubkey; readonly livePk: Pubkey },
): { readonly nick: string; readonly ms: number } | undefined {
  const { livePk, me } = context;
  const newest = latestNicknames(rumors, context).get(me);
  if (!newest || !context.mayName(me, me, undefined)) return undefined;
  const onLive = latestNicknames(
    rumors.filter(({ streamPk }) => streamPk === livePk),
    context,
  ).get(me);
  if (onLive && (onLive.nick === newest.nick || onLive.ms >= newest.ms)) return undefined;
  return { nick: newest.nick, ms: newest.ms };
}
