'use no memo';

/** Drawn in the style of the other icons. */
export const GifIcon = () => (
  <svg aria-hidden viewBox="0 0 20 20" fill="none" stroke="currentColor" className="size-5">
    <rect x="1.5" y="3.5" width="17" height="13" rx="2" strokeWidth="1.5" />
    <path
      d="M7.6 8.2A2 2 0 1 0 8 11v-.9H6.4M10.4 7.6v4.8M13 12.4V7.6h2.6M13 10.2h2.2"
      strokeWidth="1.5"
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  </svg>
);
