import type { Finding, PaymentAnswer } from './types.ts';

type Word<Says> = Extract<Finding, { readonly says: Says }>;

/**
 * Decides whether a payment is paid, not paid or unknown, for all ways to pay. After "not paid" users pay again, so
 * only a refusal or a conflicting transaction in a block leads to it. `isRepeated`: the payment was sent more than
 * once, so the refusal of one copy says nothing about the others.
 */
export function judgePayment(findings: readonly Finding[], isRepeated = false): PaymentAnswer {
  const find = <Says extends Finding['says']>(says: Says) =>
    findings.find((finding): finding is Word<Says> => finding.says === says);
  const proof = find('proven');
  if (proof) return { status: 'paid', preimage: proof.preimage, isMined: proof.isMined };
  const impossible = find('impossible');
  if (impossible) return { status: 'not-paid', reason: impossible.reason };

  const isUnderWay = find('under way') !== undefined;
  const refusal = isRepeated ? undefined : find('refused');
  if (find('paid') && !isUnderWay && !refusal) return { status: 'paid' };
  if (refusal && !isUnderWay && !find('paid')) return { status: 'not-paid', reason: refusal.reason };
  if (isUnderWay) return { status: 'unknown', isTraced: true };
  return { status: 'unknown', isTraced: find('no trace') && !find('nothing') ? false : undefined };
}
