/** A sample as a signed 24-bit integer. */
export const toPcm24 = (sample: number): number => Math.round(clampSample(sample) * 0x7fffff);

export const clampSample = (sample: number): number => (Number.isNaN(sample) ? 0 : Math.min(1, Math.max(-1, sample)));
