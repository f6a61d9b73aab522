import { useId, type ReactNode } from 'react';
import { menuLabelClass } from '#src/shell/ui/menus/menu-look.ts';

export interface MenuSectionProps {
  readonly label: string;
  readonly icon?: ReactNode;
  readonly role?: 'group' | 'radiogroup';
  readonly children?: ReactNode;
}

/** A group of menu rows with a title. */
export function MenuSection({ label, icon, role = 'group', children }: MenuSectionProps) {
  const id = useId();
  return (
    <div role={role} aria-labelledby={id} className="py-1">
      <p id={id} className={menuLabelClass(false, 'flex items-center gap-2 [&>.lucide]:size-4')}>
        {icon}
        {label}
      </p>
      {children}
    </div>
  );
}
