import { GameOverScreen } from '#src/apps/pages/game-over/game-over-screen.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const UNAVAILABLE = { id: 'userBanned.title', defaultMessage: 'This account is unavailable in OSTREL' };

/** In the place of everything about somebody whom the operator has blocked. */
export function UnavailableProfile() {
  const { formatMessage } = useAppIntl();
  return <GameOverScreen title={formatMessage(UNAVAILABLE)} />;
}
