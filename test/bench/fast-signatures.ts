// Building a large community takes minutes with the JavaScript library for signatures, so this module loads the
// compiled engine. Import it before the network's modules: they keep the engine that they find first.
import { loadCompiledEngine } from '../compiled-engine.ts';

await loadCompiledEngine();
