import { MessageSquareText } from 'lucide-react';
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';

const TEXTS = messageDescriptorMap({
  commentPlaceholder: { id: 'zapDialogImpl.commentPlaceholder', defaultMessage: 'Add a comment (optional)' },
  comment: { id: 'zapDialogImpl.comment', defaultMessage: 'Comment' },
  addComment: { id: 'zapDialogImpl.addComment', defaultMessage: 'Add a comment' },
});

export const SATS_TO = messageDescriptor({ id: 'zapDialogImpl.satsTo', defaultMessage: '{amount} to {name}' });

const MAX_COMMENT_LENGTH = 280;

export interface ZapSendRowProps {
  /** Text of the button. */
  readonly label: string;
  /**
   * The amount in sats and the recipient. Shown in addition to the button, because its price conversion can be wrong.
   */
  readonly terms: string | undefined;
  /** Undefined while the field is hidden. */
  readonly comment: string | undefined;
  /** Undefined where nobody would see a comment. */
  readonly onCommentChange: ((comment: string | undefined) => void) | undefined;
  /** Shows the button as a warning: the amount is large, or there isn't enough money. */
  readonly isAlarming: boolean;
  readonly isBusy: boolean;
  readonly disabled: boolean;
  readonly onSend: () => void;
}

export function ZapSendRow(props: ZapSendRowProps) {
  const { comment, disabled, isAlarming, isBusy, label, onCommentChange, onSend, terms } = props;
  const { formatMessage } = useAppIntl();
  return (
    <>
      {comment !== undefined && onCommentChange && (
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens when somebody wants to write
          autoFocus
          value={comment}
          maxLength={MAX_COMMENT_LENGTH}
          placeholder={formatMessage(TEXTS.commentPlaceholder)}
          aria-label={formatMessage(TEXTS.comment)}
          onChange={(event) => onCommentChange(event.currentTarget.value)}
        />
      )}
      {terms && <p className="num -mb-2 text-center text-sm text-balance text-muted-foreground">{terms}</p>}
      <div className="flex gap-2">
        <Button
          variant={isAlarming && !isBusy ? 'destructive' : 'primary'}
          className="flex-1"
          busy={isBusy}
          disabled={disabled}
          // A double click or a held key counts as one press, because large amounts need a second one.
          onClick={({ detail }) => detail < 2 && onSend()}
          onKeyDown={(event) => event.key === 'Enter' && event.repeat && event.preventDefault()}
        >
          {label}
        </Button>
        {onCommentChange && (
          <Button
            aria-pressed={comment !== undefined}
            aria-label={formatMessage(TEXTS.addComment)}
            data-tip={formatMessage(TEXTS.addComment)}
            variant={comment?.trim() ? 'primary' : 'secondary'}
            icon={<MessageSquareText aria-hidden className="size-4" />}
            onClick={() => onCommentChange(comment === undefined ? '' : undefined)}
          />
        )}
      </div>
    </>
  );
}
