import { ChevronDown } from 'lucide-react';
import { useId, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { AddPlaceForm } from './add-place-form.tsx';
import { canImportFromDiscord, ImportFromDiscordButton } from './import-from-discord-button.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'addDialog.title', defaultMessage: 'Add an encrypted chat or server' },
  gatherYourCrew: { id: 'addDialog.gatherYourCrew', defaultMessage: 'gather your crew' },
  createCommunity: { id: 'addDialog.createCommunity', defaultMessage: 'Create encrypted community' },
  or: { id: 'addDialog.or', defaultMessage: 'or' },
  haveInvite: { id: 'addDialog.haveInvite', defaultMessage: 'Have an invite or server URL?' },
});

interface AddDialogProps {
  /** The link that the user has followed. Empty if the user still has to paste one. */
  readonly link?: string;
  readonly onClose: () => void;
}

/** Open while it is mounted. */
export function AddDialog({ link = '', onClose }: AddDialogProps) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const [hasInvite, setHasInvite] = useState(link !== '');
  const formId = useId();
  const create = () => {
    onClose();
    void navigate('/create');
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)} aria-describedby={undefined}>
        <div className="grid justify-items-center gap-3 pt-2">
          <SarvikCrest size={84} />
          <h2 className="chrome-title">{formatMessage(MESSAGES.gatherYourCrew)}</h2>
        </div>
        <Button variant={hasInvite ? 'secondary' : 'primary'} size="large" onClick={create}>
          {formatMessage(MESSAGES.createCommunity)}
        </Button>
        {canImportFromDiscord() && (
          <>
            <p className="flex items-center gap-3 text-sm text-muted-foreground before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
              {formatMessage(MESSAGES.or)}
            </p>
            <ImportFromDiscordButton size="large" onOpen={onClose} />
          </>
        )}
        <div className="grid gap-3">
          <Button
            variant="ghost"
            size="small"
            aria-expanded={hasInvite}
            aria-controls={formId}
            className="mx-auto"
            onClick={() => setHasInvite(!hasInvite)}
          >
            {formatMessage(MESSAGES.haveInvite)}
            <ChevronDown aria-hidden className={cn('size-3.5 transition-transform', hasInvite && 'rotate-180')} />
          </Button>
          {hasInvite && <AddPlaceForm id={formId} link={link} onDone={onClose} />}
        </div>
      </ChromeDialogContent>
    </Dialog>
  );
}
