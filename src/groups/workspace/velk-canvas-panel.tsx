import { NotebookText, X } from 'lucide-react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { useVelkCanvas } from './use-velk-canvas.ts';
import { WorkspaceEmojis } from './workspace-emojis.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'velkCanvas.title', defaultMessage: 'Canvas' },
  close: { id: 'velkCanvas.close', defaultMessage: 'Close canvas' },
  loading: { id: 'velkCanvas.loading', defaultMessage: 'Loading canvas…' },
  empty: { id: 'velkCanvas.empty', defaultMessage: 'This channel has no canvas yet.' },
});

export interface VelkCanvasPanelProps {
  readonly relayUrl: RelayUrl;
  readonly channelId: string;
  readonly onClose: () => void;
}

/** The document that all members of a channel share, above its messages. */
export function VelkCanvasPanel({ channelId, onClose, relayUrl }: VelkCanvasPanelProps) {
  const { formatMessage } = useAppIntl();
  const { data: canvas, isError, isPending } = useVelkCanvas(relayUrl, channelId);
  const note = isPending ? MESSAGES.loading : isError ? COMMON_MESSAGES.notLoaded : MESSAGES.empty;
  const title = formatMessage(MESSAGES.title);
  return (
    <div className="flex max-h-[45dvh] flex-none animate-enter flex-col border-b border-line">
      <header className="flex flex-none items-center gap-2 ps-4 pe-2 pt-2 pb-1 swipes:ps-3">
        <NotebookText aria-hidden className="size-4 text-muted-foreground" />
        <h2 className="me-auto font-semibold">{title}</h2>
        <IconButton label={formatMessage(MESSAGES.close)} onClick={onClose} className="touch:size-11">
          <X aria-hidden />
        </IconButton>
      </header>
      <ScrollArea aria-label={title} className="min-h-0 px-4 pb-4 text-base swipes:px-3">
        {canvas?.content.trim() ? (
          <WorkspaceEmojis relayUrl={relayUrl}>
            <ChatContent event={canvas} documentMarkdown isWhole />
          </WorkspaceEmojis>
        ) : (
          <p role="status" className="text-sm text-muted-foreground">
            {formatMessage(note)}
          </p>
        )}
      </ScrollArea>
    </div>
  );
}
