'use no memo';

import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFocusReturn } from '#src/shell/ui/focus/focus-return.ts';
import type { MenuPoint } from '#src/shell/ui/menus/point-menu.tsx';
import { Popover, PopoverAnchor, PopoverContent } from '#src/shell/ui/overlays/popover.tsx';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import { PICKER_BOX, ReactionPicker } from '../reactions/reaction-picker.tsx';
import { useReactHandler } from '../reactions/use-react-handler.ts';

const ADD_REACTION = messageDescriptor({ id: 'menuReactions.addReaction', defaultMessage: 'Add reaction' });

export interface ReactionPickerAtPointProps {
  readonly point: MenuPoint;
  readonly reactions: MessageReactions;
  readonly onClose: () => void;
}

/** Takes the place of the context menu that asked for it. */
export function ReactionPickerAtPoint({ point, reactions, onClose }: ReactionPickerAtPointProps) {
  const { formatMessage } = useAppIntl();
  const react = useReactHandler((choice) => reactions.react(choice), reactions.tallies);
  return (
    <Popover open onOpenChange={(open) => !open && onClose()}>
      <PopoverAnchor asChild>
        <span aria-hidden className="pointer-events-none fixed size-0" style={{ left: point.x, top: point.y }} />
      </PopoverAnchor>
      <PopoverContent
        side="right"
        align="start"
        sideOffset={2}
        aria-label={formatMessage(ADD_REACTION)}
        className={PICKER_BOX}
        onCloseAutoFocus={useFocusReturn()}
      >
        <ReactionPicker
          onPick={(key, url) => {
            onClose();
            react(key, url, true);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}
