import { lightningTarget, type PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { PAYMENT_TARGET_TYPES, type PaymentMethod } from '#src/accounts/lists/payments/payment-types.ts';
import type { PaymentType } from '#src/core/config/app-config.ts';
import type { LightningSource } from '../../lightning/lnurl.ts';

/** A way to pay the author of a message. */
export interface ZapMethodOption {
  readonly id: PaymentType;
  readonly def: PaymentMethod;
  /** The author's account there, for methods that the app can't pay with itself. */
  readonly target?: PaymentTarget;
}

const hasLightningAddress = ({ lud06, lud16 }: LightningSource): boolean => Boolean(lud16 || lud06);

const methodOf = (type: PaymentType) => PAYMENT_TARGET_TYPES.find((method) => method.type === type)!;

export function listZapMethods(
  profile: LightningSource,
  targets: readonly PaymentTarget[],
): readonly ZapMethodOption[] {
  const takesLightning = hasLightningAddress(profile) || lightningTarget(targets) !== undefined;
  const own: readonly PaymentType[] = takesLightning ? ['bitcoin', 'lightning'] : ['bitcoin'];
  return [
    ...own.map((id) => ({ id, def: methodOf(id) })),
    ...targets.flatMap((target) => {
      const def = methodOf(target.type);
      return def.kind === 'generic' ? [{ id: target.type, def, target }] : [];
    }),
  ];
}

export interface MethodChoice {
  /** The account's setting. */
  readonly preferred: PaymentType;
  /** False if a private zap lacks the wallet that it needs. */
  readonly canPayLightning: boolean;
  /** False for logins that can't sign a transaction. */
  readonly canSignBitcoin: boolean;
}

/** The preselected method. */
export function chooseZapMethod(
  options: readonly ZapMethodOption[],
  { canPayLightning, canSignBitcoin, preferred }: MethodChoice,
): PaymentType | undefined {
  const isUsable = ({ id }: ZapMethodOption) =>
    id === 'lightning' ? canPayLightning : id !== 'bitcoin' || canSignBitcoin;
  const wanted = options.find((option) => option.id === preferred && isUsable(option));
  const lightning = canPayLightning ? options.find(({ id }) => id === 'lightning') : undefined;
  return (wanted ?? lightning ?? options[0])?.id;
}
