import './styles/fonts.ts';
import './styles/styles.css';
import { startProgram } from '#src/shell/boot/start-program.tsx';

void startProgram();
