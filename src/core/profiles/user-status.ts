import { nowMs } from '../clock.ts';
import type { Rumor } from '../contracts/events.ts';
import { sanitizeUrl } from '../urls/sanitize-url.ts';

/** A user status (NIP-38): a short text about what the user is doing. Its "d" tag is the type, mostly "general". */
export const USER_STATUS_KIND = 30_315;

export interface UserStatus {
  readonly content: string;
  readonly link?: string;
  /** In seconds. */
  readonly expiration?: number;
  readonly event: Rumor;
}

/** `status` is missing when the event has no text or has expired. */
export function parseUserStatus(event: Rumor): { readonly status?: UserStatus } {
  const valueOf = (name: string) => event.tags.find((tag) => tag[0] === name)?.[1];
  const content = event.content.trim();
  const expirationSecs = Number(valueOf('expiration') ?? NaN);
  const status: UserStatus = {
    content,
    link: sanitizeUrl(valueOf('r')),
    ...(Number.isFinite(expirationSecs) && { expiration: expirationSecs }),
    event,
  };
  return content && !isStatusExpired(status) ? { status } : {};
}

export const isStatusExpired = ({ expiration = Infinity }: Pick<UserStatus, 'expiration'>, atMs = nowMs()): boolean =>
  expiration * 1000 <= atMs;
