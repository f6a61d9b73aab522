import type { ComponentProps } from 'react';

type IconProps = Omit<ComponentProps<'svg'>, 'children' | 'viewBox'>;

/** A fan of playing cards. */
export const CardsIcon = (props: IconProps) => (
  <svg viewBox="0 0 24 24" fill="currentColor" aria-hidden {...props}>
    <path d="M3.2 7.9 6.6 6.7l3 13.1-1.5.5a1.4 1.4 0 0 1-1.8-.9L2.4 9.6a1.4 1.4 0 0 1 .8-1.7Z" opacity=".45" />
    <path d="M20.8 7.9 17.4 6.7 14.4 19.8l1.5.5a1.4 1.4 0 0 0 1.8-.9L21.6 9.6a1.4 1.4 0 0 0-.8-1.7Z" opacity=".45" />
    <path
      fillRule="evenodd"
      d="M8.7 3h6.6a1.5 1.5 0 0 1 1.5 1.5v13a1.5 1.5 0 0 1-1.5 1.5H8.7a1.5 1.5 0 0 1-1.5-1.5v-13A1.5 1.5 0 0 1 8.7 3Zm3.3 4.7L9.6 11l2.4 3.3 2.4-3.3L12 7.7Z"
    />
  </svg>
);

/** A treasure chest. */
export const ChestIcon = ({ strokeWidth = 2, ...props }: IconProps) => (
  <svg
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={strokeWidth}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
    {...props}
  >
    <path d="M3 11V9.5A4.5 4.5 0 0 1 7.5 5h9A4.5 4.5 0 0 1 21 9.5V11M3 11h18v8H3zM10 11h4v3.5h-4z" />
  </svg>
);
