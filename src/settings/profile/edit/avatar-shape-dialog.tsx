import { Shapes } from 'lucide-react';
import { Suspense } from 'react';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'profileCard.setAvatarShape', defaultMessage: 'Set avatar shape' },
  title: { id: 'profileCard.shapeDialog.title', defaultMessage: 'set avatar shape' },
  description: { id: 'profileCard.shapeDialog.description', defaultMessage: 'Pick an emoji to mask your avatar' },
  remove: { id: 'profileCard.removeAvatarShape', defaultMessage: 'Remove avatar shape' },
});

interface AvatarShapeDialogProps {
  /** Empty for a circle. */
  readonly shape: string;
  readonly onShape: (shape: string) => void;
  readonly onClose: () => void;
}

export function AvatarShapeDialog({ shape, onShape, onClose }: AvatarShapeDialogProps) {
  const { formatMessage } = useAppIntl();
  const choose = (next: string) => {
    onShape(next);
    onClose();
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.label)} aria-describedby={undefined}>
        <ChromeDialogHeader
          icon={<Shapes />}
          title={formatMessage(MESSAGES.title)}
          description={formatMessage(MESSAGES.description)}
        />
        <div className="h-88 [--popover:var(--chrome)]">
          <Suspense>
            <EmojiPicker countUsage={false} onSelect={(picked) => picked.type === 'native' && choose(picked.emoji)} />
          </Suspense>
        </div>
        {shape && (
          <Button variant="ghost" className="text-destructive" onClick={() => choose('')}>
            {formatMessage(MESSAGES.remove)}
          </Button>
        )}
      </ChromeDialogContent>
    </Dialog>
  );
}
