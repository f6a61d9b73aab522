'use no memo';

import { createContext, useContext, useState, type ComponentProps, type ReactNode } from 'react';
import { Button } from './button.tsx';

export interface SignInScreenProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
}

/** Draws the ways to sign in, over the whole window. The layout fills it in. */
export const SignInScreenContext = createContext<(props: SignInScreenProps) => ReactNode>(() => null);

/** Opens the ways to sign in. What comes after that is the page's own: it sees who is signed in. */
export function SignInButton(props: Omit<ComponentProps<typeof Button>, 'onClick'>) {
  const [isOpen, setIsOpen] = useState(false);
  const drawScreen = useContext(SignInScreenContext);
  return (
    <>
      <Button {...props} onClick={() => setIsOpen(true)} />
      {drawScreen({ isOpen, onClose: () => setIsOpen(false) })}
    </>
  );
}
