import { GameOverScreen } from '#src/apps/pages/game-over/game-over-screen.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const UNAVAILABLE = { id: 'userBanned.title', defaultMessage: 'This account is unavailable in OSTREL' };

/** Replaces everything about a user whom the operator has blocked. */
export function UnavailableProfile() {
  const { formatMessage } = useAppIntl();
  return <GameOverScreen title={formatMessage(UNAVAILABLE)} />;
}
