/** The history state of a navigation from the rail. On phones the page then covers its list. */
export const RAIL_CHOICE = 'rail';
