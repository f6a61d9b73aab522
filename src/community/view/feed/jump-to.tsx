import type { MouseEvent, ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { JUMP_BUTTON } from './jump-attribute.ts';

const JUMP = { id: 'tavrinePage.aggregate.jump', defaultMessage: 'Jump to this message' };

/** Elements that handle clicks themselves. */
const CONTROLS = 'a, button, input, textarea, select, summary, [role^=menu], [role=dialog], [role=listbox]';

export interface JumpToProps {
  readonly onJump: () => void;
  /** A message shown outside its conversation. */
  readonly children: ReactNode;
}

/** Makes the whole message a link to its position. */
export function JumpTo({ children, onJump }: JumpToProps) {
  const { formatMessage } = useAppIntl();
  const onClick = ({ target }: MouseEvent) => {
    if (target instanceof Element && !target.closest(CONTROLS)) onJump();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the button does the same
    <div onClick={onClick} className="relative cursor-pointer">
      {children}
      <button
        type="button"
        onClick={onJump}
        {...{ [JUMP_BUTTON]: '' }}
        className={cn(buttonClass({ size: 'small' }), 'absolute! end-4 top-1 bg-popover not-focus-visible:sr-only')}
      >
        {formatMessage(JUMP)}
      </button>
    </div>
  );
}
