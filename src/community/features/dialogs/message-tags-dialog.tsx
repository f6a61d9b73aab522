import { Hash } from 'lucide-react';
import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import { useDialogs } from './use-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  tagFailed: { id: 'dialogs.tagFailed', defaultMessage: 'Could not save hashtags.' },
});

export interface MessageTagsDialogProps {
  readonly message: TimelineMessage;
  readonly onClose: () => void;
}

/** Edits a message's hashtags beyond those in its text. */
export function MessageTagsDialog({ message, onClose }: MessageTagsDialogProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const { directTagsFor, setMessageTags } = useDialogs(community, channels);
  const [typed, setTyped] = useState<string>();
  const text = typed ?? directTagsFor(message).join(', ');
  const failed = formatMessage(MESSAGES.tagFailed);
  const { error, isRunning, run } = useRun(failed);
  const save = async () => {
    if (!isRunning && (await run(() => setMessageTags(message, text.split(',')))) === undefined) onClose();
  };
  const title = formatMessage(DIALOG_TEXTS.tagMessage);
  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent title={title} aria-describedby={undefined}>
        <ChromeDialogHeader icon={<Hash />} title={title} />
        <form
          className="grid gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            void save();
          }}
        >
          <Input
            value={text}
            readOnly={isRunning}
            autoComplete="off"
            aria-label={formatMessage(DIALOG_TEXTS.tags)}
            placeholder={formatMessage(DIALOG_TEXTS.tagsHint)}
            onChange={(event) => setTyped(event.currentTarget.value)}
          />
          {error && <ErrorLine>{failed}</ErrorLine>}
          <ChromeDialogFooter>
            <Button variant="ghost" disabled={isRunning} onClick={onClose}>
              {formatMessage(COMMON_MESSAGES.cancel)}
            </Button>
            <Button type="submit" variant="primary" busy={isRunning}>
              {formatMessage(COMMON_MESSAGES.save)}
            </Button>
          </ChromeDialogFooter>
        </form>
      </ChromeDialogContent>
    </Dialog>
  );
}
