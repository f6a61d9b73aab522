import { translate } from '#src/i18n/translate.ts';

const UNREACHABLE = {
  id: 'useDmTransport.legacyFallbackRequired',
  defaultMessage: "This person can't receive private messages yet.",
};

/** The message could only be sent as an old-style one (NIP-04), and the user hasn't agreed to that. */
export class LegacyFallbackRequired extends Error {
  override readonly name = 'LegacyFallbackRequired';

  constructor() {
    super(translate(UNREACHABLE));
  }
}
