import { GameOverScreen } from '#src/apps/pages/game-over/game-over-screen.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const TITLE = { id: 'communityBlocked.title', defaultMessage: 'This community is unavailable in OSTREL' };

/** Shown instead of a community that the operator has blocked. */
export function CommunityBlocked() {
  const { formatMessage } = useAppIntl();
  return <GameOverScreen title={formatMessage(TITLE)} />;
}
