import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { ScreenedRow } from './screening.ts';

const REFERENCE_TAGS = new Set(['e', 'E', 'q']);

/** Staff, the user, and everyone connected to the user through replies, quotes, reactions and mentions. */
export function spamTrustedAuthors(
  rows: readonly ScreenedRow[],
  self: Pubkey | undefined,
  staff: (member: Pubkey) => boolean,
): Set<Pubkey> {
  const isStaff = new Map([...new Set(rows.map(({ author }) => author))].map((author) => [author, staff(author)]));
  const trusted = new Set([...isStaff].flatMap(([author, holds]) => (holds ? [author] : [])));
  if (self === undefined) return trusted;

  const contacts = contactsByAuthor(rows);
  const reached = new Set([self]);
  for (const author of reached) {
    // Iteration includes elements added to the set meanwhile. Contacts of staff don't count, because staff also reply
    // to spammers.
    if (author !== self && isStaff.get(author)) continue;
    for (const contact of contacts.get(author) ?? []) reached.add(contact);
  }
  return new Set([...trusted, ...reached]);
}

function contactsByAuthor(rows: readonly ScreenedRow[]): Map<Pubkey, Set<Pubkey>> {
  const referring = rows.filter((row) => referencesOf(row) !== undefined);
  const named = new Set(referring.flatMap((row) => referencesOf(row)?.messages ?? []));
  const authorOf = new Map<string, Pubkey>();
  for (const { rumorId, author } of rows) if (named.has(rumorId)) authorOf.set(rumorId, author);

  const contacts = new Map<Pubkey, Set<Pubkey>>();
  for (const row of referring) {
    const { people = [], messages = [] } = referencesOf(row) ?? {};
    const known = contacts.get(row.author) ?? new Set<Pubkey>();
    for (const person of people) known.add(person);
    for (const message of messages) known.add(authorOf.get(message) ?? row.author);
    contacts.set(row.author, known);
  }
  return contacts;
}

const referencesOf = rememberPerRow(({ tags }: ScreenedRow) => {
  const people = tags.flatMap(([name, value]) => (name === 'p' && parsePubkey(value)) || []);
  const messages = tags.flatMap(([name = '', value = '']) => (REFERENCE_TAGS.has(name) ? [value] : []));
  return people.length + messages.length > 0 ? { people, messages } : undefined;
});
