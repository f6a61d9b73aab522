interface PlatformMarkProps {
  readonly className?: string;
}

function createPlatformMark(name: string, path: string) {
  const Mark = ({ className }: PlatformMarkProps) => (
    <svg aria-hidden viewBox="0 0 24 24" fill="currentColor" fillRule="evenodd" className={className}>
      <path d={path} />
    </svg>
  );
  Mark.displayName = `${name}Mark`;
  return Mark;
}

export const LinuxMark = createPlatformMark(
  'Linux',
  'M12 1.5c-2.7 0-4.3 2-4.3 4.7 0 2.3-.3 3.5-1.7 5.4-1.4 2-2.3 3.9-2.3 6.2 0 .9.2 1.5.6 1.9l-1.7 1.6c1 .9 3.4 1.1 5.4.7 1.2.3 2.6.5 4 .5s2.8-.2 4-.5c2 .4 4.4.2 5.4-.7l-1.7-1.6c.4-.4.6-1 .6-1.9 0-2.3-.9-4.2-2.3-6.2-1.4-1.9-1.7-3.1-1.7-5.4 0-2.7-1.6-4.7-4.3-4.7zM12 10.5c2.5 0 4.7 3.7 4.7 7 0 2.2-1.9 3.3-4.7 3.3s-4.7-1.1-4.7-3.3c0-3.3 2.2-7 4.7-7zM10.4 4.7a.9.9 0 1 1 0 1.8.9.9 0 0 1 0-1.8zM13.6 4.7a.9.9 0 1 1 0 1.8.9.9 0 0 1 0-1.8zM12 7.2l1.8 1.1L12 9.4l-1.8-1.1z',
);

export const AppleMark = createPlatformMark(
  'Apple',
  'M12.2 6.4c-.1-2.5 1.6-4.5 4-4.9.2 2.6-1.5 4.7-4 4.9zM18.3 13.3c0-2 1.1-3.3 2.4-4-1.2-1.6-3-2.3-4.7-2.3-1.7 0-2.9.9-4 .9S9.7 7 8 7c-2.9 0-5.7 2.4-5.7 6.6 0 4.3 3 8.9 5.7 8.9 1.4 0 2.3-.9 4-.9s2.5.9 4 .9c2.2 0 4.2-2.8 5.2-5.7-1.7-.6-2.9-1.9-2.9-3.5z',
);

export const WindowsMark = createPlatformMark(
  'Windows',
  'M3 3h8.5v8.5H3zM12.5 3H21v8.5h-8.5zM3 12.5h8.5V21H3zM12.5 12.5H21V21h-8.5z',
);

export const AndroidMark = createPlatformMark(
  'Android',
  'M7.1 5.3a.6.6 0 0 1 1-.6l1.6 2.6a10 10 0 0 1 4.6 0l1.6-2.6a.6.6 0 0 1 1 .6l-1.5 2.5A9.8 9.8 0 0 1 22 17.5H2a9.8 9.8 0 0 1 6.6-9.7zM7.4 12.3a1.1 1.1 0 1 0 0 2.2 1.1 1.1 0 0 0 0-2.2zM16.6 12.3a1.1 1.1 0 1 0 0 2.2 1.1 1.1 0 0 0 0-2.2z',
);

export const DebianMark = createPlatformMark(
  'Debian',
  'M13 12A2 2 0 0 0 9 12A3.5 3.5 0 0 0 16 12A5.5 5.5 0 0 0 5 12A7.5 7.5 0 0 0 20 12A6.6 6.6 0 0 1 6.8 12A3.8 3.8 0 0 1 14.4 12A2.2 2.2 0 0 1 10 12A1.5 1.5 0 0 1 13 12z',
);

export const FlatpakMark = createPlatformMark(
  'Flatpak',
  'M12 1.5l9 5.2v10.6l-9 5.2-9-5.2V6.7zM12 3.8L5 7.9v8.2l7 4.1 7-4.1V7.9zM12 6.6l4.6 2.7v5.4L12 17.4l-4.6-2.7V9.3z',
);

export const AppImageMark = createPlatformMark(
  'AppImage',
  'M6 2h12a4 4 0 0 1 4 4v12a4 4 0 0 1-4 4H6a4 4 0 0 1-4-4V6a4 4 0 0 1 4-4zM10.8 4v4.3H8l4 4 4-4h-2.8V4zM11.4 14.2V13.1H12.6V14.2L13.3 14.4 14 13.8 14.8 14.6 14.2 15.3 14.4 16H15.5V17.2H14.4L14.2 17.9 14.8 18.6 14 19.4 13.3 18.8 12.6 19V20.1H11.4V19L10.7 18.8 10 19.4 9.2 18.6 9.8 17.9 9.6 17.2H8.5V16H9.6L9.8 15.3 9.2 14.6 10 13.8 10.7 14.4z',
);
