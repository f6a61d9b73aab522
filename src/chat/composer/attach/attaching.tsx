// Adds files to a message: picked, dropped on the composer or pasted. Attached files are shown above the text.
import { Upload } from 'lucide-react';
import { useImperativeHandle, type Ref, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ComposerDraft } from '../draft/use-composer-draft.ts';
import { attachGame, type Game } from '../games/game-library.ts';
import { AttachButton } from '../panels/attach-button.tsx';
import { useAttachOffers, type AttachOffersOptions } from '../panels/use-attach-offers.tsx';
import { AttachmentTray } from './attachment-tray.tsx';
import { useAttachments, type Attachments, type AttachmentsOptions } from './use-attachments.tsx';
import { useFileIntake } from './use-file-intake.ts';
import { useSharedContent, type SharedContentOptions } from './use-shared-content.ts';

const MESSAGES = messageDescriptorMap({
  dropFiles: { id: 'chatComposer.dropFiles', defaultMessage: 'Drop files to upload' },
});

export interface AttachmentIntake extends Pick<Attachments, 'addRemoteImage'> {
  readonly addGame: (game: Game) => void;
}

export interface AttachingProps extends AttachmentsOptions, SharedContentOptions {
  /** The composer's element, onto which files can be dropped. */
  readonly area: RefObject<HTMLElement | null>;
  /** The element that shows the attached files. */
  readonly tray: HTMLElement | null;
  readonly draft: ComposerDraft;
  /** For other parts of the composer that add to the message. */
  readonly intakeRef: Ref<AttachmentIntake>;
  readonly offering: AttachOffersOptions;
  /** Called after a pick, so that the text box gets the focus back. */
  readonly onPicked: () => void;
}

export function Attaching(props: AttachingProps) {
  const { area, tray, draft, intakeRef, offering, onPicked, ...options } = props;
  const { formatMessage } = useAppIntl();
  const attachments = useAttachments(options);
  const addGame = (game: Game) => {
    attachments.addSent([attachGame(game, getActivePubkey() ?? '')]);
    onPicked();
  };
  const offers = useAttachOffers(offering, addGame);
  const { cancel, change, enqueue, items, remove, replace } = attachments;
  useImperativeHandle(intakeRef, () => ({ addGame, addRemoteImage: attachments.addRemoteImage }));
  const isDragged = useFileIntake(area, enqueue, onPicked);
  useSharedContent(options, options.composerKey, attachments);
  const removeWithLine = (url: string) => {
    remove(url);
    const lines = draft.text.split('\n');
    if (lines.some((line) => line.trim() === url)) {
      draft.setText(lines.filter((line) => line.trim() !== url).join('\n'));
    }
  };
  return (
    <>
      <AttachButton
        offers={offers}
        refusal={options.refusal}
        onPick={(sources, sourceOptions) => {
          enqueue(sources, sourceOptions);
          onPicked();
        }}
      />
      {tray &&
        createPortal(
          <>
            <AttachmentTray
              items={items}
              onCancel={cancel}
              onRemove={removeWithLine}
              onChange={change}
              onReplace={replace}
            />
            {isDragged && (
              <div className="absolute inset-0 z-10 flex items-center justify-center gap-2 rounded-lg bg-popover/90 font-medium">
                <Upload aria-hidden className="size-5" />
                {formatMessage(MESSAGES.dropFiles)}
              </div>
            )}
          </>,
          tray,
        )}
    </>
  );
}
