// `BrandAnimationStyles` disables the animation for users who prefer reduced motion.
const CSS = `
@keyframes ostrel-bob { 0%, 100% { opacity: 0.55 } 50% { opacity: 1; transform: translateY(0.4rem) } }
.ostrel-bob { animation: ostrel-bob 2.4s ease-in-out infinite }
`;

interface ScrollCueProps {
  readonly children: string;
  readonly onPress: () => void;
}

/** Scrolls to the content further down the page. */
export const ScrollCue = ({ children, onPress }: ScrollCueProps) => (
  <button
    type="button"
    className="group mt-6 grid justify-items-center gap-1 px-3 py-1 text-muted-foreground hover:text-foreground"
    onClick={onPress}
  >
    <style>{CSS}</style>
    {children}
    <span aria-hidden className="text-lg text-accent2 opacity-75 group-hover:opacity-100">
      <span className="ostrel-bob block">↓</span>
    </span>
  </button>
);
