import { Command as CommandPrimitive } from 'cmdk';
import { Search } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';
import { ChromeDialogContent, Dialog } from '../overlays/dialog.tsx';
import { rankEntry } from '../rank-entry.ts';

const TITLE = { id: 'command.dialogTitle', defaultMessage: 'Command menu' };

export interface CommandDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly title?: string;
  readonly children: ReactNode;
}

/**
 * Typing filters, the arrow keys move, Enter selects. The text box keeps its position regardless of the number of
 * results.
 */
export function CommandDialog({ open, onOpenChange, title, children }: CommandDialogProps) {
  const { formatMessage } = useAppIntl();
  const name = title ?? formatMessage(TITLE);
  return (
    <Dialog {...{ open, onOpenChange }}>
      <ChromeDialogContent
        hideClose
        title={name}
        aria-describedby={undefined}
        className="mt-[12dvh]"
        contentClassName="gap-0 p-0!"
      >
        <CommandPrimitive label={name} filter={rankEntry}>
          {children}
        </CommandPrimitive>
      </ChromeDialogContent>
    </Dialog>
  );
}

export interface CommandMenuProps {
  readonly label: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** The same as part of a page. */
export const CommandMenu = (props: CommandMenuProps) => <CommandPrimitive filter={rankEntry} {...props} />;

export function CommandInput({ className, ...props }: ComponentProps<typeof CommandPrimitive.Input>) {
  return (
    <div className="flex items-center gap-2 border-b border-line px-4 text-muted-foreground">
      <Search aria-hidden className="size-4" />
      <CommandPrimitive.Input
        className={cn('h-12 min-w-0 flex-1 text-base text-foreground outline-none', className)}
        {...props}
      />
    </div>
  );
}

export function CommandList({ className, ...props }: ComponentProps<typeof CommandPrimitive.List>) {
  return <CommandPrimitive.List className={cn('max-h-75 overflow-y-auto p-1', className)} {...props} />;
}

/** Shown if nothing matches. */
export function CommandEmpty({ className, ...props }: ComponentProps<typeof CommandPrimitive.Empty>) {
  return <CommandPrimitive.Empty className={cn('py-6 text-center text-muted-foreground', className)} {...props} />;
}

export function CommandGroup({ className, ...props }: ComponentProps<typeof CommandPrimitive.Group>) {
  return <CommandPrimitive.Group className={cn('command-group', className)} {...props} />;
}

export function CommandItem({ className, ...props }: ComponentProps<typeof CommandPrimitive.Item>) {
  return <CommandPrimitive.Item className={cn('menu-row cut', className)} {...props} />;
}
