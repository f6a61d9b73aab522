import { Import } from 'lucide-react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { bridgePortalUrl } from '#src/core/config/build-config.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button, type ButtonSize } from '#src/shell/ui/inputs/button.tsx';

const IMPORT = messageDescriptor({ id: 'importFromDiscord.button', defaultMessage: 'Import a Discord server' });

export const canImportFromDiscord = (): boolean => bridgePortalUrl('/import') !== null;

interface ImportFromDiscordButtonProps {
  readonly size?: ButtonSize;
  readonly onOpen?: () => void;
}

/** Renders nothing if the deployment has no import portal. */
export function ImportFromDiscordButton({ size, onOpen }: ImportFromDiscordButtonProps) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  if (!canImportFromDiscord()) return null;
  const open = () => {
    void navigate(user ? '/import/discord' : '/');
    onOpen?.();
  };
  return (
    <Button size={size} icon={<Import />} className="bg-[#5865f2] text-white hover:bg-[#4752c4]" onClick={open}>
      {formatMessage(IMPORT)}
    </Button>
  );
}
