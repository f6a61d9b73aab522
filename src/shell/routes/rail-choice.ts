/** The state of a visit that somebody has chosen in the rail: on phones its page then comes over the list. */
export const RAIL_CHOICE = 'rail';
