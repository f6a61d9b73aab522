// `--delay` delays the drawing of a shape, in seconds. Glows are copies with animated opacity, because animated filters
// can't run on the compositor. The sweep starts with a small width, because some renderers drop elements without any.
const CSS = `
@keyframes ostrel-trace { 0% { opacity: 1; stroke-dashoffset: 1 } 76% { opacity: 1; stroke-dashoffset: 0 } 100% { opacity: 0; stroke-dashoffset: 0 } }
@keyframes ostrel-ink { from { opacity: 0 } to { opacity: 1 } }
@keyframes ostrel-sheen { 0%, 100% { opacity: 0 } 45% { opacity: 1 } }
@keyframes ostrel-sweep { from { opacity: 0; transform: scaleX(0.15) } to { opacity: 1; transform: scaleX(1) } }
@keyframes ostrel-key-turn { 0%, 100% { transform: rotate(0deg) } 45% { transform: rotate(-14deg) } 75% { transform: rotate(6deg) } }
@keyframes ostrel-caret { 0%, 49% { opacity: 1 } 50%, 100% { opacity: 0 } }
@keyframes ostrel-line-in { from { opacity: 0; transform: translateY(3px) } to { opacity: 1; transform: none } }
.ostrel-sheen { opacity: 0; animation: ostrel-sheen 0.9s ease-in-out calc(var(--delay) + 0.64s) both }
.ostrel-ink { animation: ostrel-ink 0.42s ease-out calc(var(--delay) + 0.4s) both }
.ostrel-trace { opacity: 0; animation: ostrel-trace 0.78s cubic-bezier(0.65, 0, 0.35, 1) calc(var(--delay) + 0.08s) both }
.ostrel-sweep { animation: ostrel-sweep 0.52s cubic-bezier(0.22, 1, 0.36, 1) var(--delay) both }
.ostrel-key-turn { animation: ostrel-key-turn 1.1s ease-in-out 1.3s both }
.ostrel-caret { animation: ostrel-caret 1s step-end infinite }
.ostrel-line-in { animation: ostrel-line-in 0.2s ease-out both }
[data-reduce-motion] [class*='ostrel-'] { animation: none !important }
@media (prefers-reduced-motion: reduce) { [class*='ostrel-'] { animation: none !important } }
`;

/** Render this once on every screen that shows the marks or the terminal. */
export const BrandAnimationStyles = () => <style>{CSS}</style>;
