/** A sample as a signed number of 24 bits. */
export const toPcm24 = (sample: number): number => Math.round(clampSample(sample) * 0x7fffff);

export const clampSample = (sample: number): number => (Number.isNaN(sample) ? 0 : Math.min(1, Math.max(-1, sample)));
