// Finds the shortest encoding for the residual of a block: up to 256 parts, each with its own parameter.

const MAX_PARTITION_ORDER = 8;

export interface RicePlan {
  /** The block has 2 ** `partitionOrder` parts. */
  readonly partitionOrder: number;
  readonly parameters: readonly number[];
  readonly bits: number;
}

/** `folded`: the residual as non-negative numbers, without the first `predictorOrder` samples of the block. */
export function planRice(folded: Int32Array, predictorOrder: number): RicePlan {
  const blockSize = folded.length + predictorOrder;
  let order = 0;
  while (
    order < MAX_PARTITION_ORDER &&
    blockSize % 2 ** (order + 1) === 0 &&
    blockSize >> (order + 1) > predictorOrder
  ) {
    order++;
  }
  let sums = sumParts(folded, predictorOrder, blockSize >> order);
  let best = planParts(folded, predictorOrder, order, sums);
  while (order > 0) {
    order--;
    sums = Array.from({ length: 2 ** order }, (_, part) => (sums[part * 2] ?? 0) + (sums[part * 2 + 1] ?? 0));
    const plan = planParts(folded, predictorOrder, order, sums);
    if (plan.bits < best.bits) best = plan;
  }
  return best;
}

/** Calls back with the bounds of each part in the residual. */
export function forEachPart(
  residuals: number,
  predictorOrder: number,
  partitionOrder: number,
  visit: (part: number, from: number, to: number) => void,
): void {
  const size = (residuals + predictorOrder) >> partitionOrder;
  for (let part = 0; part < 2 ** partitionOrder; part++) {
    visit(part, Math.max(0, part * size - predictorOrder), (part + 1) * size - predictorOrder);
  }
}

function sumParts(folded: Int32Array, predictorOrder: number, size: number): number[] {
  const sums = Array.from({ length: (folded.length + predictorOrder) / size }, () => 0);
  folded.forEach((value, index) => {
    const part = Math.floor((index + predictorOrder) / size);
    sums[part] = (sums[part] ?? 0) + value;
  });
  return sums;
}

function planParts(folded: Int32Array, predictorOrder: number, order: number, sums: readonly number[]): RicePlan {
  const parameters: number[] = [];
  let bits = 6;
  forEachPart(folded.length, predictorOrder, order, (part, from, to) => {
    const count = to - from;
    const mean = count > 0 ? (sums[part] ?? 0) / count : 0;
    // Residuals of 24-bit samples stay below 2^28, so each parameter fits into its 5 bits.
    const parameter = mean < 1 ? 0 : 31 - Math.clz32(mean);
    parameters.push(parameter);
    bits += 5 + count * (1 + parameter);
    for (let index = from; index < to; index++) bits += (folded[index] ?? 0) >>> parameter;
  });
  return { partitionOrder: order, parameters, bits };
}
