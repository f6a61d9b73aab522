import { Plus, X } from 'lucide-react';
import { useId } from 'react';
import type { PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { PAYMENT_TARGET_TYPES } from '#src/accounts/lists/payments/payment-types.ts';
import { PaymentMethodIcon } from '#src/accounts/lists/payments/payment-method-icon.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'paymentTargetsEditor.title', defaultMessage: 'Accept Donations' },
  description: {
    id: 'paymentTargetsEditor.description',
    defaultMessage: 'Let supporters send you crypto and tips.',
  },
  address: { id: 'paymentTargetsEditor.addressLabel', defaultMessage: '{method} address' },
  invalidAddress: {
    id: 'paymentTargetsEditor.invalidAddress',
    defaultMessage: '"{value}" doesn\'t look like a valid {method} address.',
  },
  invalidHandle: {
    id: 'paymentTargetsEditor.invalidHandle',
    defaultMessage: '"{value}" doesn\'t look like a valid {method} address/handle.',
  },
  remove: { id: 'paymentTargetsEditor.remove', defaultMessage: 'Remove {method}' },
  addMethod: { id: 'paymentTargetsEditor.addMethod', defaultMessage: 'Add method' },
  addDonation: { id: 'paymentTargetsEditor.addDonation', defaultMessage: 'Add donation' },
});

const methodOf = ({ type }: PaymentTarget) => PAYMENT_TARGET_TYPES.find((method) => method.type === type);

/** Empty rows are ignored. */
export const isPaymentWrong = (row: PaymentTarget): boolean =>
  row.authority.trim() !== '' && !methodOf(row)?.validate(row.authority);

interface PaymentTargetsEditorProps {
  readonly rows: readonly PaymentTarget[];
  readonly isLoading: boolean;
  readonly onChange: (rows: readonly PaymentTarget[]) => void;
}

/** The ways to pay the user, with one address for each. */
export function PaymentTargetsEditor({ rows, isLoading, onChange }: PaymentTargetsEditorProps) {
  const { formatMessage } = useAppIntl();
  const others = PAYMENT_TARGET_TYPES.filter(({ type }) => !rows.some((row) => row.type === type));
  return (
    <SettingsSection title={formatMessage(MESSAGES.title)} footer={formatMessage(MESSAGES.description)}>
      {rows.map((row, index) => (
        <PaymentRow
          key={row.type}
          row={row}
          onChange={(authority) => onChange(rows.with(index, { ...row, authority }))}
          onRemove={() => onChange(rows.toSpliced(index, 1))}
        />
      ))}
      <SettingsRow>
        {isLoading && rows.length === 0 ? (
          <span role="status" className="flex items-center gap-2">
            <Spinner className="size-4" />
            {formatMessage(COMMON_MESSAGES.loading)}
          </span>
        ) : (
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button size="small" icon={<Plus aria-hidden className="size-3.5" />} disabled={others.length === 0}>
                {formatMessage(rows.length > 0 ? MESSAGES.addMethod : MESSAGES.addDonation)}
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="start">
              {others.map((method) => (
                <DropdownMenuItem
                  key={method.type}
                  onSelect={() => onChange([...rows, { type: method.type, authority: '' }])}
                >
                  <PaymentMethodIcon method={method} />
                  {method.label}
                </DropdownMenuItem>
              ))}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
      </SettingsRow>
    </SettingsSection>
  );
}

interface PaymentRowProps {
  readonly row: PaymentTarget;
  readonly onChange: (authority: string) => void;
  readonly onRemove: () => void;
}

function PaymentRow({ row, onChange, onRemove }: PaymentRowProps) {
  const { formatMessage } = useAppIntl();
  const hint = useId();
  const method = methodOf(row);
  if (!method) return null;
  const isWrong = isPaymentWrong(row);
  const problem = method.kind === 'lightning' ? MESSAGES.invalidAddress : MESSAGES.invalidHandle;
  return (
    <SettingsRow>
      <span className="flex w-28 items-center gap-2 font-medium">
        <PaymentMethodIcon method={method} className="size-4" />
        {method.label}
      </span>
      <Input
        value={row.authority}
        aria-label={formatMessage(MESSAGES.address, { method: method.label })}
        aria-invalid={isWrong}
        aria-describedby={isWrong ? hint : undefined}
        placeholder={method.placeholder()}
        autoComplete="off"
        autoCapitalize="none"
        spellCheck={false}
        className="order-last font-mono sm:order-none sm:w-auto sm:min-w-40 sm:flex-1 md:text-sm"
        onChange={(event) => onChange(event.currentTarget.value)}
      />
      <IconButton
        label={formatMessage(MESSAGES.remove, { method: method.label })}
        className="-me-1.5 ms-auto"
        onClick={onRemove}
      >
        <X />
      </IconButton>
      {isWrong && (
        <ErrorLine id={hint} className="order-last basis-full">
          {formatMessage(problem, { value: row.authority.trim(), method: method.label })}
        </ErrorLine>
      )}
    </SettingsRow>
  );
}
