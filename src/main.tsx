import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { Hello } from './Hello.tsx';
import './styles/fonts.ts';
import './styles/styles.css';

const root = document.getElementById('root');
if (!root) throw new Error('index.html has no #root');
createRoot(root).render(
  <StrictMode>
    <Hello />
  </StrictMode>,
);

if (import.meta.env.PROD && 'serviceWorker' in navigator) {
  void navigator.serviceWorker.register(`/sw.js?v=${__BUILD_ID__}`, { scope: '/' });
}
