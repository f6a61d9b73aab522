// A user's nickname on one server: a label event (NIP-32) that is sent only to that server.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';

export const SERVER_LABEL_KIND = 1_985;
export const SERVER_LABEL_NAMESPACE = 'sarvik';

const FIELDS = ['nickname', 'label', 'color'] as const;

export type ServerProfileFields = { readonly [Field in (typeof FIELDS)[number]]?: string | undefined };

export interface ServerProfileLabel extends ServerProfileFields {
  readonly relay: string;
}

const markOf = (field: string): string => `${SERVER_LABEL_NAMESPACE}/${field}`;
const isServerProfileColor = (text: string): boolean => /^#([\da-f]{3}|[\da-f]{6})$/i.test(text);

/** Relays keep all labels that a user has ever set. The newest one counts, even if it is empty. */
export function newestServerProfileLabel(
  events: readonly Rumor[],
  pubkey: string,
  relay: string,
): ServerProfileLabel | undefined {
  const [newest] = events.filter((event) => isLabelOf(event, pubkey, relay)).toSorted(newerFirst);
  return newest && parseServerProfileLabel(newest, pubkey, relay);
}

/** `undefined` for an empty label, or one for another user or server. */
function parseServerProfileLabel(event: Rumor, pubkey: string, relay: string): ServerProfileLabel | undefined {
  if (!isLabelOf(event, pubkey, relay)) return undefined;
  const valueOf = (field: (typeof FIELDS)[number]) =>
    event.tags.findLast(([name, value = '', mark]) => name === 'l' && mark === markOf(field) && isUsable(field, value));
  const fields = FIELDS.flatMap((field) => {
    const value = valueOf(field)?.[1];
    return value ? [[field, value]] : [];
  });
  return fields.length > 0 ? { relay, ...Object.fromEntries(fields) } : undefined;
}

/** The label as others will read it, and its tags. */
export function buildServerProfileLabel(pubkey: Pubkey, relay: string, profile: ServerProfileFields) {
  const fields = FIELDS.flatMap((field) => {
    const value = profile[field]?.trim() ?? '';
    return isUsable(field, value) ? [[field, value] as const] : [];
  });
  const label: ServerProfileLabel = { relay, ...Object.fromEntries(fields) };
  const tags = [
    ['L', SERVER_LABEL_NAMESPACE],
    ['p', pubkey],
    ['r', relay],
    ...fields.map(([field, value]) => ['l', value, markOf(field)]),
  ];
  return { label, tags };
}

function isLabelOf({ kind, pubkey: author, tags }: Rumor, pubkey: string, relay: string): boolean {
  const names = (name: string, value: string) => tags.some((tag) => tag[0] === name && tag[1] === value);
  const isOwn = kind === SERVER_LABEL_KIND && author === pubkey && names('p', pubkey);
  return isOwn && names('L', SERVER_LABEL_NAMESPACE) && names('r', relay);
}

const isUsable = (field: string, value: string): boolean =>
  field === 'color' ? isServerProfileColor(value) : value !== '';
