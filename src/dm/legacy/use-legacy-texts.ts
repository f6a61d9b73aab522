import { useEffect, useEffectEvent, useState } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { needsDecryptConsent, useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { getDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import type { Dm17Context } from '../types.ts';
import { decryptLegacy, decryptLegacyUnasked } from './decrypt-legacy.ts';
import type { Nip04Thread } from './types.ts';

/** Older messages are decrypted when they scroll into view. */
const NEWEST = 40;

interface LegacyTexts extends Pick<Nip04Thread, 'decryptVisible' | 'decryptOne' | 'decryptAll' | 'decryptDeclined'> {
  /** Undefined while the message is still encrypted. */
  readonly textOf: (id: string) => string | undefined;
}

/** The texts of old-style messages. `events` must be newest first; `known` has texts of an earlier visit, by id. */
export function useLegacyTexts(
  reader: Dm17Context | undefined,
  events: readonly Rumor[],
  known: ReadonlyMap<string, string>,
): LegacyTexts {
  const { allow, consent, declined } = useDecryptConsent();
  const [texts, setTexts] = useState(known);
  const textOf = (id: string) => texts.get(id) ?? getDecryptedPlaintext(id);
  const onText = (id: string, text: string) => setTexts((before) => new Map([...before, [id, text]]));
  const locked = events.filter(({ id }) => textOf(id) === undefined);

  /** Messages that can't be decrypted are only retried when they scroll into view, not whenever a new one arrives. */
  const [tried] = useState(() => new Set<string>());
  const openNewest = useEffectEvent((newest: readonly Rumor[]) => {
    const untried = newest.filter(({ id }) => textOf(id) === undefined && !tried.has(`${consent}:${id}`));
    if (!reader || untried.length === 0) return;
    for (const { id } of untried) tried.add(`${consent}:${id}`);
    void decryptLegacyUnasked(reader, untried, onText);
  });
  useEffect(() => openNewest(events.slice(0, NEWEST)), [reader, events, consent]);

  const open = (decrypt: typeof decryptLegacyUnasked, chosen: readonly Rumor[]) => {
    if (reader && chosen.length > 0) void decrypt(reader, chosen, onText);
  };
  const lockedOne = (id: string) => locked.filter((event) => event.id === id);
  return {
    textOf,
    decryptVisible: (id) => open(decryptLegacyUnasked, lockedOne(id)),
    decryptOne: (id) => open(decryptLegacy, lockedOne(id)),
    decryptAll() {
      allow();
      open(decryptLegacy, locked);
    },
    decryptDeclined: declined && reader !== undefined && needsDecryptConsent(reader.method),
  };
}
