import { Play } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const JOIN = { id: 'watchalong.joinPlayback', defaultMessage: 'Join playback' };

/** Shown when the video doesn't play by itself. */
export function JoinPlayback({ onJoin }: { readonly onJoin: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="absolute inset-0 grid place-items-center bg-black/60">
      <Button icon={<Play />} onClick={onJoin}>
        {formatMessage(JOIN)}
      </Button>
    </div>
  );
}
