import { Info } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { ANDROID_STORES, LINUX_REPOSITORIES, PACKAGE_HOST } from '#src/core/config/deployment.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ReleaseAsset, ReleaseOs } from '#src/shell/updates/app-releases.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { CommandBlock } from './copy-block.tsx';
import { AssetRow, DownloadRow } from './download-row.tsx';
import {
  AndroidMark,
  AppImageMark,
  AppleMark,
  DebianMark,
  FlatpakMark,
  LinuxMark,
  WindowsMark,
} from './platform-marks.tsx';
import { appImageCommand } from './release-texts.ts';
import { WebAppRow } from './web-app-row.tsx';

const MESSAGES = messageDescriptorMap({
  noBuild: { id: 'downloadsPage.noBuild', defaultMessage: 'This release has no build for this platform.' },
  repoHint: {
    id: 'downloadsPage.linux.repoHint',
    defaultMessage: 'Paste into a terminal. Updates then arrive with the rest of your system, from {host}.',
  },
  macosCaveat: {
    id: 'downloadsPage.caveat.macos',
    defaultMessage: 'First launch: Control-click the app, choose Open, then Open Anyway.',
  },
  androidCaveat: {
    id: 'downloadsPage.caveat.android',
    defaultMessage: 'Installing the APK asks Android to allow installs from your browser.',
  },
});
const ICON = 'size-6';
const REPOSITORY_MARKS: Readonly<Record<string, typeof LinuxMark>> = {
  'Debian / Ubuntu (APT)': DebianMark,
  Flatpak: FlatpakMark,
};

interface PlatformPanelProps {
  readonly os: ReleaseOs;
  /** The files for this platform. */
  readonly assets: readonly ReleaseAsset[];
}

export function PlatformPanel({ assets, os }: PlatformPanelProps) {
  switch (os) {
    case 'ios':
      return <WebAppRow />;
    case 'linux':
      return <LinuxPanel assets={assets} />;
    case 'android':
      return <AndroidPanel assets={assets} />;
    case 'macos':
      return (
        <Builds assets={assets} icon={<AppleMark className={ICON} />} caveat={<Caveat {...MESSAGES.macosCaveat} />} />
      );
    case 'windows':
      return <Builds assets={assets} icon={<WindowsMark className={ICON} />} />;
  }
}

type AssetsProps = Pick<PlatformPanelProps, 'assets'>;

interface BuildsProps extends AssetsProps {
  readonly icon: ReactNode;
  readonly caveat?: ReactNode;
}

function Builds({ assets, caveat, icon }: BuildsProps) {
  if (assets.length === 0) return <NoBuild />;
  return (
    <>
      {assets.map((asset, at) => (
        <AssetRow key={asset.id} asset={asset} icon={icon} isPrimary={at === 0} />
      ))}
      {caveat}
    </>
  );
}

function AndroidPanel({ assets }: AssetsProps) {
  if (assets.length === 0 && ANDROID_STORES.length === 0) return <NoBuild />;
  return (
    <>
      {ANDROID_STORES.map(({ icon, label, url }) => (
        <DownloadRow
          key={url}
          href={url}
          target="_blank"
          rel="noopener noreferrer"
          title={label}
          detail=""
          icon={<img src={icon} alt="" className={ICON} />}
        />
      ))}
      {assets.map((asset) => (
        <AssetRow key={asset.id} asset={asset} icon={<AndroidMark className={ICON} />} />
      ))}
      {assets.length > 0 && <Caveat {...MESSAGES.androidCaveat} />}
    </>
  );
}

function LinuxPanel({ assets }: AssetsProps) {
  const appImage = assets.find(({ filename }) => /\.appimage$/i.test(filename));
  const [chosen, choose] = useState(LINUX_REPOSITORIES[0]?.label);
  const repository = LINUX_REPOSITORIES.find(({ label }) => label === chosen);
  const others = assets.filter((asset) => asset !== appImage);
  if (assets.length === 0 && !repository) return <NoBuild />;
  return (
    <>
      {LINUX_REPOSITORIES.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {LINUX_REPOSITORIES.map(({ label }) => {
            const Mark = REPOSITORY_MARKS[label] ?? LinuxMark;
            return (
              <OptionChip key={label} Mark={Mark} isOn={label === chosen} onChoose={() => choose(label)}>
                {label.replace(/\s*\([^()]*\)$/, '')}
              </OptionChip>
            );
          })}
          {appImage && (
            <OptionChip Mark={AppImageMark} isOn={!repository} onChoose={() => choose(undefined)}>
              AppImage
            </OptionChip>
          )}
        </div>
      )}
      {repository ? (
        <>
          <CommandBlock commands={[...repository.setup, repository.install]} />
          <p className="text-sm text-muted-foreground">
            <AppMessage {...MESSAGES.repoHint} values={{ host: <PackageHost /> }} />
          </p>
        </>
      ) : (
        appImage && (
          <>
            <AssetRow asset={appImage} icon={<AppImageMark className={ICON} />} isPrimary />
            <CommandBlock commands={[appImageCommand(appImage.filename)]} />
          </>
        )
      )}
      {others.length > 0 && (
        <div className="grid gap-2 sm:grid-cols-2">
          {others.map((asset) => (
            <AssetRow key={asset.id} asset={asset} icon={<LinuxMark className={ICON} />} />
          ))}
        </div>
      )}
    </>
  );
}

const PackageHost = () => (
  <a href={`https://${PACKAGE_HOST}/`} target="_blank" rel="noopener noreferrer" className="underline">
    {PACKAGE_HOST}
  </a>
);

interface OptionChipProps {
  readonly Mark: typeof LinuxMark;
  readonly isOn: boolean;
  readonly onChoose: () => void;
  readonly children: string;
}

const OptionChip = ({ Mark, children, isOn, onChoose }: OptionChipProps) => (
  <Button
    size="small"
    variant={isOn ? 'primary' : 'secondary'}
    aria-pressed={isOn}
    icon={<Mark className="size-4" />}
    onClick={onChoose}
  >
    {children}
  </Button>
);

function NoBuild() {
  const { formatMessage } = useAppIntl();
  return <p className="py-4 text-center text-muted-foreground">{formatMessage(MESSAGES.noBuild)}</p>;
}

const Caveat = (message: (typeof MESSAGES)['macosCaveat']) => (
  <p className="flex gap-2 text-sm text-muted-foreground">
    <Info aria-hidden className="size-4" />
    <span>
      <AppMessage {...message} />
    </span>
  </p>
);
