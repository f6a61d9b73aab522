'use no memo';

import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MenuPoint } from '#src/shell/ui/menus/point-menu.tsx';
import { PopoverAtPoint } from '#src/shell/ui/overlays/popover-at-point.tsx';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import { PICKER_BOX, ReactionPicker } from '../reactions/reaction-picker.tsx';
import { useReactHandler } from '../reactions/use-react-handler.ts';

const ADD_REACTION = messageDescriptor({ id: 'menuReactions.addReaction', defaultMessage: 'Add reaction' });

export interface ReactionPickerAtPointProps {
  readonly point: MenuPoint;
  readonly reactions: MessageReactions;
  readonly onClose: () => void;
}

/** Opens where the context menu was. */
export function ReactionPickerAtPoint({ point, reactions, onClose }: ReactionPickerAtPointProps) {
  const { formatMessage } = useAppIntl();
  const react = useReactHandler((choice) => reactions.react(choice), reactions.tallies);
  return (
    <PopoverAtPoint point={point} onClose={onClose} aria-label={formatMessage(ADD_REACTION)} className={PICKER_BOX}>
      <ReactionPicker
        onPick={(key, url) => {
          onClose();
          react(key, url, true);
        }}
      />
    </PopoverAtPoint>
  );
}
