/** Ends what the call that returned it has begun. Calling it again does nothing. */
export type Release = () => void;
