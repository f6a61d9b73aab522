import { ArrowLeft, X } from 'lucide-react';
import * as DialogPrimitive from 'radix-ui/dialog';
import type { CSSProperties, ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '../../gestures/back-stack.ts';
import { BrandAnimationStyles } from '../brand/brand-animation-styles.tsx';
import { cn } from '../cn.ts';
import { useFocusReturn } from '../focus/focus-return.ts';
import { IconButton } from '../inputs/icon-button.tsx';

export interface WizardShellProps {
  /** The current step, starting at 0. */
  readonly index: number;
  /** 0 hides the progress bar. */
  readonly total: number;
  /** A new key mounts the step's content anew. */
  readonly stepKey: string;
  readonly maxWidth?: string;
  /** The class for the z-index. */
  readonly zClassName?: string;
  readonly onBack?: (() => void) | undefined;
  readonly onClose?: (() => void) | undefined;
  /** A `WizardStep`, or other content that includes a `DialogTitle`. */
  readonly children: ReactNode;
}

/** A soft light behind the step's icon. */
const LIGHT = 'radial-gradient(60rem 38rem at 50% 34%, hsl(var(--primary) / 0.09), transparent 70%)';
/** Opaque, even if the theme has a background image, because the page below must not be visible. */
const GROUND = `${LIGHT}, hsl(var(--background))`;

/** Covers the window and shows one step at a time. It can only be left by the given callbacks. */
export function WizardShell(props: WizardShellProps) {
  const { index, total, stepKey, maxWidth = '24rem', zClassName = 'z-50', onBack, onClose, children } = props;
  const { formatMessage } = useAppIntl();
  const leave = onBack ?? onClose;
  const onCloseAutoFocus = useFocusReturn();
  useAndroidBack(
    () => {
      leave?.();
      return true;
    },
    true,
    'overlay',
  );
  return (
    <DialogPrimitive.Root open onOpenChange={onClose}>
      <DialogPrimitive.Portal>
        <DialogPrimitive.Content
          aria-describedby={undefined}
          onCloseAutoFocus={onCloseAutoFocus}
          // Pressing a toast above the wizard must not close it.
          onInteractOutside={(event) => event.preventDefault()}
          className={cn(
            'fixed inset-0 flex flex-col ps-[env(safe-area-inset-left)] pe-[env(safe-area-inset-right)] pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)] outline-none',
            zClassName,
          )}
          style={{ background: GROUND }}
        >
          <BrandAnimationStyles />
          {total > 0 && <Progress share={(index + 1) / total} />}
          <div className="flex h-12 flex-none items-center justify-between px-2 touch:h-14">
            {onBack ? (
              <IconButton label={formatMessage(COMMON_MESSAGES.back)} onClick={onBack}>
                <ArrowLeft />
              </IconButton>
            ) : (
              <span />
            )}
            {onClose && (
              <IconButton label={formatMessage(COMMON_MESSAGES.close)} onClick={onClose}>
                <X className="size-5" />
              </IconButton>
            )}
          </div>
          {/* The padding below equals the height of the buttons above, which keeps short steps centred. */}
          <div className="flex min-h-0 flex-1 overflow-y-auto pb-12 touch:pb-14">
            <div
              key={stepKey}
              className="m-auto w-full px-6 py-2 transition duration-300 ease-out starting:translate-x-6 starting:opacity-0"
              style={{ maxWidth }}
            >
              {children}
            </div>
          </div>
        </DialogPrimitive.Content>
      </DialogPrimitive.Portal>
    </DialogPrimitive.Root>
  );
}

function Progress({ share }: { readonly share: number }) {
  return (
    <div className="absolute inset-x-0 top-0 h-0.5 bg-wash-2">
      <div
        role="progressbar"
        aria-valuenow={Math.round(share * 100)}
        className="h-full origin-left scale-x-(--share) bg-primary transition-transform duration-500 ease-out"
        style={{ '--share': share } as CSSProperties}
      />
    </div>
  );
}

export interface WizardStepProps {
  readonly glyph: ReactNode;
  readonly title: ReactNode;
  readonly description?: ReactNode;
  /** The step's controls. */
  readonly children?: ReactNode;
}

/** The usual content of a step: an icon, a title, a description and controls. */
export function WizardStep({ glyph, title, description, children }: WizardStepProps) {
  return (
    <div className="grid justify-items-center">
      {glyph}
      <DialogPrimitive.Title className="chrome-title mt-5 text-center text-xl">{title}</DialogPrimitive.Title>
      {description && <div className="mt-1 text-center text-balance text-muted-foreground">{description}</div>}
      <div className="mt-7 grid w-full grid-cols-1 gap-3.5">{children}</div>
    </div>
  );
}
