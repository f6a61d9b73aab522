// Large communities take minutes to write with the curve library. The compiled engine has to be there before anything else
// asks for one, so whoever needs it imports this before the network.
import { loadCompiledEngine } from '../compiled-engine.ts';

await loadCompiledEngine();
