import { Ellipsis, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';

export interface PostMenuProps {
  readonly label: string;
  readonly deleteLabel: string;
  /** Missing if the user may not delete the post. */
  readonly onDelete: (() => void) | undefined;
  /** Further menu items. */
  readonly children: ReactNode;
  readonly className: string;
}

/**
 * The actions of a post, inside a "group/post". With a mouse, the button is visible while the pointer is over the post.
 */
export const PostMenu = ({ children, className, deleteLabel, label, onDelete }: PostMenuProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <IconButton
        label={label}
        className={cn(
          'opacity-0 group-focus-within/post:opacity-100 group-hover/post:opacity-100 aria-expanded:opacity-100 touch:size-11 touch:opacity-100',
          className,
        )}
      >
        <Ellipsis aria-hidden />
      </IconButton>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      {children}
      {onDelete && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem destructive onSelect={onDelete}>
            <Trash2 aria-hidden />
            {deleteLabel}
          </DropdownMenuItem>
        </>
      )}
    </DropdownMenuContent>
  </DropdownMenu>
);
