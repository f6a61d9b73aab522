// The shared fields of the role forms.
import { useId, type ReactNode } from 'react';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { hslToHex } from '#src/shell/theme/colors.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { parseColorHex, roleColorHex } from '#src/chat/timeline/fold/role-color.ts';
import type { PermissionCatalogEntry } from '#src/community/protocol/roster/permission-catalog.ts';
import { holdsAll } from '#src/community/protocol/roster/permissions.ts';

const MESSAGES = messageDescriptorMap({
  name: { id: 'rolesView.roleName', defaultMessage: 'Role name' },
  colour: { id: 'rolesView.colour', defaultMessage: 'Colour' },
  colourTint: { id: 'rolesView.colourTint', defaultMessage: 'Tints the role badge and name.' },
  colourDefault: { id: 'rolesView.colourDefault', defaultMessage: 'Using the theme default.' },
  reset: { id: 'rolesView.reset', defaultMessage: 'Reset' },
  permissions: { id: 'rolesView.permissions', defaultMessage: 'Permissions' },
  move: { id: 'topics.movePermission', defaultMessage: 'Move messages between topics' },
  moveHint: {
    id: 'topics.movePermissionHint',
    defaultMessage: 'Classify messages and their replies without changing authors or message IDs.',
  },
});
/** Names and badges of roles without a colour have the colour of texts. */
const themeColorHex = (): string =>
  hslToHex(getComputedStyle(document.documentElement).getPropertyValue('--foreground'));

export interface RoleNameFieldProps {
  readonly value: string;
  /** Selects the suggested name, so that typing replaces it. */
  readonly isSuggested?: boolean;
  readonly onChange: (name: string) => void;
}

/** A ref callback. */
export const focusAtFirst = (element: HTMLElement | null) => element?.focus();

const selectAtFirst = (field: HTMLInputElement | null) => {
  field?.focus();
  field?.select();
};

export function RoleNameField({ isSuggested = false, onChange, value }: RoleNameFieldProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div className="grid gap-1.5">
      <Label htmlFor={id}>{formatMessage(MESSAGES.name)}</Label>
      <Input
        id={id}
        ref={isSuggested ? selectAtFirst : focusAtFirst}
        autoComplete="off"
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
        // If the Enter key that opened the form is still pressed, it would submit the form.
        onKeyDown={(event) => event.key === 'Enter' && event.repeat && event.preventDefault()}
      />
    </div>
  );
}

export interface RoleColorFieldProps {
  /** 0 for none. */
  readonly color: number;
  readonly disabled: boolean;
  /** Replaces the default text next to the picker. */
  readonly note?: string | undefined;
  readonly onChange: (color: number, isReset: boolean) => void;
}

export function RoleColorField({ color, disabled, note, onChange }: RoleColorFieldProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div className="grid gap-1.5">
      <Label htmlFor={id}>{formatMessage(MESSAGES.colour)}</Label>
      <div className="flex min-h-9 flex-wrap items-center gap-3">
        <input
          id={id}
          type="color"
          value={roleColorHex(color) ?? themeColorHex()}
          disabled={disabled}
          className="size-9 flex-none rounded-md touch:size-11"
          onChange={(event) => onChange(parseColorHex(event.currentTarget.value), false)}
        />
        <span className="grow basis-40 text-sm text-muted-foreground">
          {note ?? formatMessage(color ? MESSAGES.colourTint : MESSAGES.colourDefault)}
        </span>
        {color !== 0 && (
          <Button
            size="small"
            variant="ghost"
            disabled={disabled}
            className="ms-auto"
            onClick={() => onChange(0, true)}
          >
            {formatMessage(MESSAGES.reset)}
          </Button>
        )}
      </div>
    </div>
  );
}

export interface CheckRowProps {
  readonly label: MessageDescriptor;
  readonly hint: MessageDescriptor;
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly onChange: (checked: boolean) => void;
}

export function CheckRow({ checked, disabled, hint, label, onChange }: CheckRowProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <label htmlFor={`${id}-box`} className={cn('flex gap-2.5 py-1.5', disabled && 'opacity-50')}>
      <Checkbox
        id={`${id}-box`}
        className="mt-0.5 disabled:opacity-100"
        aria-labelledby={id}
        aria-describedby={`${id}-hint`}
        checked={checked}
        disabled={disabled}
        onCheckedChange={(isOn) => onChange(isOn === true)}
      />
      <span>
        <span id={id}>{formatMessage(label)}</span>
        <span id={`${id}-hint`} className="block text-sm text-muted-foreground">
          {formatMessage(hint)}
        </span>
      </span>
    </label>
  );
}

export interface PermissionRowsProps {
  readonly catalog: readonly PermissionCatalogEntry[];
  readonly permissions: bigint;
  readonly onChange: (permissions: bigint) => void;
  /** Whether the user may grant this permission. Granted ones can always be revoked. */
  readonly mayGive: (bit: bigint) => boolean;
  readonly disabled: boolean;
  /** Whether holders may move messages. If omitted, the option isn't shown. */
  readonly movesMessages?: boolean;
  readonly onMovesMessages?: (isAllowed: boolean) => void;
  /** Rendered first. */
  readonly children?: ReactNode;
}

export function PermissionRows({
  catalog,
  children,
  disabled,
  mayGive,
  movesMessages,
  onChange,
  onMovesMessages,
  permissions,
}: PermissionRowsProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div role="group" aria-labelledby={id}>
      <p id={id} className="pb-1 font-medium">
        {formatMessage(MESSAGES.permissions)}
      </p>
      {children}
      {movesMessages !== undefined && onMovesMessages && (
        <CheckRow
          label={MESSAGES.move}
          hint={MESSAGES.moveHint}
          checked={movesMessages}
          disabled={disabled}
          onChange={onMovesMessages}
        />
      )}
      {catalog.map(({ bit, hint, label }) => {
        const isHeld = holdsAll(permissions, bit);
        return (
          <CheckRow
            key={label.id}
            {...{ hint, label }}
            checked={isHeld}
            disabled={disabled || (!isHeld && !mayGive(bit))}
            onChange={(isOn) => onChange(isOn ? permissions | bit : permissions & ~bit)}
          />
        );
      })}
    </div>
  );
}
