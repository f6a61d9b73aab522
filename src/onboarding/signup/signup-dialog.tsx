import { setSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import { SignupSteps } from './signup-steps.tsx';

const leave = () => setSignupInProgress(false);

/** Creates an account for a user who is busy with something else, such as an invite. */
export const SignupDialog = () => <SignupSteps zClassName="z-255" onExit={leave} onFinish={leave} />;
