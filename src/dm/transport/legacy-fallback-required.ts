import { translate } from '#src/i18n/translate.ts';

const UNREACHABLE = {
  id: 'useDmTransport.legacyFallbackRequired',
  defaultMessage: "This person can't receive private messages yet.",
};

/** The message can only be sent the old way, and the person has not agreed to that. */
export class LegacyFallbackRequired extends Error {
  override readonly name = 'LegacyFallbackRequired';

  constructor() {
    super(translate(UNREACHABLE));
  }
}
