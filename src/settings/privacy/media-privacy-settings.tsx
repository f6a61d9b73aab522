import { useContext } from 'react';
import { MEDIA_AUTOLOADS, type AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { DEFAULT_MEDIA_PROXY, normalizeMediaProxyTemplate } from '#src/core/media/media-proxies.ts';
import { urlHostname } from '#src/core/media/media-urls.ts';
import { fillUrlTemplate } from '#src/core/media/url-template.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { addAddress } from '#src/shell/ui/settings/add-address.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingSwitchRow, SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { normalizeMediaHost, TRUSTED_MEDIA_HOSTS } from '#src/community/sync/store/sightings/trusted-media-hosts.ts';
import { SiteLabel } from '#src/shell/ui/settings/site-label.tsx';
import { TextListRows } from '#src/shell/ui/settings/text-list-rows.tsx';

const MESSAGES = messageDescriptorMap({
  autoload: { id: 'mediaPrivacySettings.autoloadLabel', defaultMessage: 'Load community media from' },
  autoloadInfo: {
    id: 'mediaPrivacySettings.autoloadInfo',
    defaultMessage:
      "Images, videos and link previews from members who are new to you wait for you to tap Load, and nothing is fetched until you do. Everyone else loads: moderators, people you follow or talk with, members who were already here when you arrived, and members you've seen here for a day.",
  },
  askOtherSites: {
    id: 'mediaPrivacySettings.askOtherSites',
    defaultMessage: 'Ask before loading from other sites',
  },
  askOtherSitesDescription: {
    id: 'mediaPrivacySettings.askOtherSitesDescription',
    defaultMessage: 'Media from unfamiliar sites waits for Load.',
  },
  askOtherSitesInfo: {
    id: 'mediaPrivacySettings.askOtherSitesInfo',
    defaultMessage:
      'Media posted from a site other than your media servers (Relays › Media), the sites below or the common Nostr hosts waits for Load, whoever posted it. Loading it tells that site your address.',
  },
  askOtherSitesProxied: {
    id: 'mediaPrivacySettings.askOtherSitesProxied',
    defaultMessage: 'Not needed while images load through a proxy.',
  },
  askOtherSitesProxiedInfo: {
    id: 'mediaPrivacySettings.askOtherSitesProxiedInfo',
    defaultMessage: 'The sites see the proxy, not you.',
  },
  trustedSites: { id: 'mediaPrivacySettings.trustedSites', defaultMessage: 'Sites you trust' },
  trustedSitesDescription: {
    id: 'mediaPrivacySettings.trustedSitesDescription',
    defaultMessage: 'Media from these loads without asking.',
  },
  trustedSitesInfo: {
    id: 'mediaPrivacySettings.trustedSitesInfo',
    defaultMessage: 'Always included: your media servers (Relays › Media) and {hosts}.',
  },
  removeHost: { id: 'mediaPrivacySettings.removeHost', defaultMessage: 'Remove {host}' },
  addSite: { id: 'mediaPrivacySettings.addSite', defaultMessage: 'Add site' },
  invalidSite: { id: 'mediaPrivacySettings.invalidSite', defaultMessage: 'Invalid site' },
  invalidSiteDescription: {
    id: 'mediaPrivacySettings.invalidSiteDescription',
    defaultMessage: 'Enter the name of a site, such as pictures.example.',
  },
  proxy: { id: 'mediaPrivacySettings.proxy', defaultMessage: 'Load images through a proxy' },
  proxyDescription: {
    id: 'mediaPrivacySettings.proxyDescription',
    defaultMessage: 'Hide your address from the sites images come from.',
  },
  proxyInfo: {
    id: 'mediaPrivacySettings.proxyInfo',
    defaultMessage:
      'Every image in a message is a request from your device to whatever site the sender named, which tells that site your address. With this on, images are fetched through a proxy that sees the site instead of you. Turn it off to load images directly.',
  },
  proxyAddresses: { id: 'mediaPrivacySettings.proxyAddresses', defaultMessage: 'Proxy addresses' },
  proxyAddressesInfo: {
    id: 'mediaPrivacySettings.proxyAddressesInfo',
    defaultMessage:
      'Each proxy rewrites an image URL: use {href} where the target goes (percent-encoded), or {plusHref} to pass it raw as some proxies (corsfix) expect; a bare address ending in ? or / gets the URL appended automatically. Add more than one to spread images across them and retry the next when a proxy fails.',
  },
  removeProxy: { id: 'mediaPrivacySettings.removeProxy', defaultMessage: 'Remove {proxy}' },
  addProxy: { id: 'mediaPrivacySettings.addProxy', defaultMessage: 'Add proxy' },
  resetDefault: { id: 'mediaPrivacySettings.resetDefault', defaultMessage: 'Reset to default' },
  invalidProxy: { id: 'mediaPrivacySettings.invalidProxy', defaultMessage: 'Invalid proxy address' },
  invalidProxyDescription: {
    id: 'mediaPrivacySettings.invalidProxyDescription',
    defaultMessage: 'Enter an https:// URL, with {href} where the image URL goes.',
  },
  alreadyListed: { id: 'mediaPrivacySettings.alreadyListed', defaultMessage: 'Already in the list' },
});

const LEVELS = messageDescriptorMap({
  always: { id: 'mediaPrivacySettings.everyone', defaultMessage: 'Everyone' },
  trusted: { id: 'mediaPrivacySettings.trusted', defaultMessage: 'People you trust' },
  never: { id: 'mediaPrivacySettings.nobody', defaultMessage: 'Nobody' },
});
const LEVEL_DESCRIPTIONS = messageDescriptorMap({
  always: {
    id: 'mediaPrivacySettings.autoload.always',
    defaultMessage: "Everything loads as soon as it's on screen.",
  },
  trusted: {
    id: 'mediaPrivacySettings.autoload.trusted',
    defaultMessage: 'Media from members new to you waits for you to tap Load.',
  },
  never: { id: 'mediaPrivacySettings.autoload.never', defaultMessage: 'Nothing loads until you tap Load.' },
});
const LEVEL_ORDER = ['trusted', 'always', 'never'] as const satisfies (typeof MEDIA_AUTOLOADS)[number][];

/** Rows of the same setting are closer together. */
const GROUP = '[&>*]:min-h-0 [&>*]:ps-8 [&>:not(:first-child)]:pt-0';

const SITE_EXAMPLE = 'pictures.example';
const IMAGE_EXAMPLE = 'https://pictures.example/cat.jpg';
const PROXY_EXAMPLE = 'https://proxy.example/?url={href}';
const HREF = '{href}';
const PLUS_HREF = '{+href}';

/** Rows: whose images load automatically, and through which proxy. */
export function MediaPrivacySettings() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { communityMediaAutoload, communityMediaKnownHostsOnly, mediaProxies } = useSettings([
    'communityMediaAutoload',
    'communityMediaKnownHostsOnly',
    'mediaProxies',
  ]);
  const isSearch = useContext(SettingsSearchContext);
  const isProxied = mediaProxies.length > 0;
  const change = (part: Partial<AppConfig>) => updateConfig((current) => ({ ...current, ...part }));
  return (
    <>
      <SelectRow
        stack
        label={formatMessage(MESSAGES.autoload)}
        description={formatMessage(LEVEL_DESCRIPTIONS[communityMediaAutoload])}
        info={communityMediaAutoload === 'trusted' && formatMessage(MESSAGES.autoloadInfo)}
        value={communityMediaAutoload}
        options={LEVEL_ORDER.map((value) => ({ value, label: formatMessage(LEVELS[value]) }))}
        onValueChange={(level) => change({ communityMediaAutoload: level })}
      />
      <SettingSwitchRow
        setting="communityMediaKnownHostsOnly"
        label={formatMessage(MESSAGES.askOtherSites)}
        description={formatMessage(isProxied ? MESSAGES.askOtherSitesProxied : MESSAGES.askOtherSitesDescription)}
        info={formatMessage(isProxied ? MESSAGES.askOtherSitesProxiedInfo : MESSAGES.askOtherSitesInfo)}
      />
      {((communityMediaKnownHostsOnly && !isProxied) || isSearch) && <TrustedSites />}
      {DEFAULT_MEDIA_PROXY && (
        <SwitchRow
          label={formatMessage(MESSAGES.proxy)}
          description={formatMessage(MESSAGES.proxyDescription)}
          info={formatMessage(MESSAGES.proxyInfo)}
          checked={isProxied}
          onCheckedChange={(isOn) => change({ mediaProxies: isOn ? [DEFAULT_MEDIA_PROXY] : [] })}
        />
      )}
      {/* If the deployment has no proxy, users can still enter their own. */}
      {(isProxied || isSearch || !DEFAULT_MEDIA_PROXY) && <MediaProxies />}
    </>
  );
}

function TrustedSites() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { trustedMediaHosts } = useSettings(['trustedMediaHosts']);
  const change = (edit: (hosts: readonly string[]) => readonly string[]) =>
    updateConfig((current) => ({ ...current, trustedMediaHosts: edit(current.trustedMediaHosts) }));
  const add = (text: string) => {
    const host = normalizeMediaHost(text);
    if (host) change((hosts) => (hosts.includes(host) ? hosts : [...hosts, host]));
    else {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.invalidSite),
        description: formatMessage(MESSAGES.invalidSiteDescription),
      });
    }
    return host !== undefined;
  };
  return (
    <div className={GROUP}>
      <SettingsRow
        label={formatMessage(MESSAGES.trustedSites)}
        description={formatMessage(MESSAGES.trustedSitesDescription)}
        info={formatMessage(MESSAGES.trustedSitesInfo, { hosts: TRUSTED_MEDIA_HOSTS.join(', ') })}
      />
      <TextListRows
        entries={trustedMediaHosts}
        drawEntry={(host) => <SiteLabel host={host} />}
        removeLabel={(host) => formatMessage(MESSAGES.removeHost, { host })}
        onRemove={(host) => change((hosts) => hosts.filter((each) => each !== host))}
        onAdd={add}
        addLabel={formatMessage(MESSAGES.addSite)}
        placeholder={SITE_EXAMPLE}
      />
    </div>
  );
}

function MediaProxies() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { mediaProxies } = useSettings(['mediaProxies']);
  const change = (proxies: readonly string[]) => updateConfig((current) => ({ ...current, mediaProxies: proxies }));
  const add = (text: string) =>
    addAddress(text, {
      addresses: mediaProxies,
      normalize: normalizeMediaProxyTemplate,
      onAdd: (proxy) => change([...mediaProxies, proxy]),
      invalidTitle: formatMessage(MESSAGES.invalidProxy),
      invalidDescription: formatMessage(MESSAGES.invalidProxyDescription, { href: HREF }),
      duplicateTitle: formatMessage(MESSAGES.alreadyListed),
    });
  return (
    <div className={DEFAULT_MEDIA_PROXY && GROUP}>
      <SettingsRow
        label={formatMessage(DEFAULT_MEDIA_PROXY ? MESSAGES.proxyAddresses : MESSAGES.proxy)}
        description={!DEFAULT_MEDIA_PROXY && formatMessage(MESSAGES.proxyDescription)}
        info={formatMessage(MESSAGES.proxyAddressesInfo, { href: HREF, plusHref: PLUS_HREF })}
      >
        {DEFAULT_MEDIA_PROXY && (
          <Button size="small" onClick={() => change([DEFAULT_MEDIA_PROXY])}>
            {formatMessage(MESSAGES.resetDefault)}
          </Button>
        )}
      </SettingsRow>
      <TextListRows
        isCode
        entries={mediaProxies}
        drawEntry={(proxy) => (
          <SiteLabel host={proxyDisplayHost(proxy)}>
            <span className="truncate font-mono">{proxy}</span>
          </SiteLabel>
        )}
        removeLabel={(proxy) => formatMessage(MESSAGES.removeProxy, { proxy })}
        onRemove={(proxy) => change(mediaProxies.filter((each) => each !== proxy))}
        onAdd={add}
        addLabel={formatMessage(MESSAGES.addProxy)}
        placeholder={DEFAULT_MEDIA_PROXY || PROXY_EXAMPLE}
      />
    </div>
  );
}

const proxyDisplayHost = (template: string): string =>
  urlHostname(fillUrlTemplate(template, { href: IMAGE_EXAMPLE })) ??
  template.replace(/^https?:\/\//i, '').replace(/\/+$/, '');
