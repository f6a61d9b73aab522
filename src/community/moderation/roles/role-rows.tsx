import { GripVertical, Shield, UsersRound } from 'lucide-react';
import { useRef, useState, type CSSProperties, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { moveArrayItem } from '#src/shell/gestures/sortable-rules.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { roleColorHex } from '#src/chat/timeline/fold/role-color.ts';
import type { Hex64, Role } from '#src/community/protocol/types.ts';
import { focusAtFirst } from './role-form.tsx';

const MESSAGES = messageDescriptorMap({
  reorder: { id: 'rolesView.reorder', defaultMessage: 'Reorder {name}' },
  holders: {
    id: 'rolesView.holdersTitle',
    defaultMessage: '{count, plural, one {# member holds this role} other {# members hold this role}}',
  },
});

export interface RoleRowsProps {
  /** Highest first. */
  readonly roles: readonly Role[];
  readonly holdersOf: (roleId: Hex64) => number;
  readonly mayMove: (role: Role) => boolean;
  /** Whether another role may be moved past this one. */
  readonly mayDisplace: (role: Role) => boolean;
  /** Disables moving. */
  readonly isBusy: boolean;
  readonly onOpen: (role: Role) => void;
  readonly onReorder: (roles: Role[]) => void;
  /** The id of the role that is focused at first. */
  readonly focused?: string | undefined;
  /** Rendered after the name. */
  readonly chipOf?: (role: Role) => ReactNode;
}

interface Drag {
  readonly source: Hex64;
  readonly target: Hex64;
}

/** The sorted list of roles. Rows are moved by dragging their handle or with the arrow keys. */
export function RoleRows(props: RoleRowsProps) {
  const { chipOf, focused, holdersOf, isBusy, mayDisplace, mayMove, onOpen, onReorder, roles } = props;
  const { formatMessage } = useAppIntl();
  const list = useRef<HTMLUListElement>(null);
  const [drag, setDrag] = useState<Drag>();

  const move = (from: number, to: number) => {
    if (from !== to && roles[from] && roles[to]) onReorder(moveArrayItem(roles, from, to));
  };
  const aim = ({ clientY }: PointerEvent) => {
    const index = [...(list.current?.children ?? [])].findIndex((row) => {
      const { bottom, top } = row.getBoundingClientRect();
      return top <= clientY && clientY < bottom;
    });
    const role = roles[index];
    if (drag && role && mayDisplace(role)) setDrag({ ...drag, target: role.roleId });
  };
  const drop = () => {
    setDrag(undefined);
    const at = (id: Hex64 | undefined) => roles.findIndex(({ roleId }) => roleId === id);
    move(at(drag?.source), at(drag?.target));
  };
  const moveByKey = (event: KeyboardEvent, from: number) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const displaced = roles[from + step];
    if (displaced && mayDisplace(displaced)) move(from, from + step);
  };

  return (
    <ul ref={list} className="grid grid-cols-1 gap-1">
      {roles.map((role, index) => {
        const { color, name, roleId } = role;
        const canMove = mayMove(role);
        const count = holdersOf(roleId);
        return (
          <li
            key={roleId}
            className={cn(
              'flex items-center rounded-sm bg-wash pe-1',
              drag?.source === roleId && 'opacity-50',
              drag?.target === roleId && drag.source !== roleId && 'outline-2 outline-primary',
            )}
          >
            <IconButton
              label={formatMessage(MESSAGES.reorder, { name })}
              disabled={!canMove}
              // `aria-disabled` keeps the focus during a move, so that another can follow.
              aria-disabled={isBusy || undefined}
              className="touch-none cursor-grab aria-disabled:opacity-50 touch:size-11"
              onPointerDown={(event) => {
                if (isBusy || event.button !== 0) return;
                event.currentTarget.setPointerCapture(event.pointerId);
                setDrag({ source: roleId, target: roleId });
              }}
              onPointerMove={drag && aim}
              onPointerUp={drag && drop}
              onPointerCancel={() => setDrag(undefined)}
              onKeyDown={(event) => !isBusy && moveByKey(event, index)}
            >
              <GripVertical />
            </IconButton>
            <button
              ref={roleId === focused ? focusAtFirst : undefined}
              type="button"
              className="flex min-h-11 min-w-0 flex-1 items-center gap-2 rounded-sm px-2 text-start"
              onClick={() => onOpen(role)}
            >
              <RoleName name={name} color={color} />
              {chipOf?.(role)}
              <span className="ms-auto flex flex-none items-center gap-1 text-sm text-muted-foreground">
                <UsersRound aria-hidden className="size-4" />
                <span aria-hidden>{count}</span>
                <span className="sr-only">{formatMessage(MESSAGES.holders, { count })}</span>
              </span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/** A role's name in its colour, as in the names of members. */
function RoleName({ color, name }: { readonly name: string; readonly color: number }) {
  const tint = roleColorHex(color);
  return (
    <span
      className={cn('flex min-w-0 items-center gap-2', tint && 'tinted')}
      style={tint ? ({ '--tint': tint } as CSSProperties) : undefined}
    >
      <Shield aria-hidden className="size-4 flex-none" />
      <span className="truncate">{name}</span>
    </span>
  );
}
