// Shows all components of the kit in all states. Only available in development builds.
import {
  Bell,
  Copy,
  Ellipsis,
  Hash,
  Inbox,
  KeyRound,
  LogOut,
  Mic,
  Palette,
  Plus,
  Reply,
  Search,
  Smile,
  Trash2,
  Users,
} from 'lucide-react';
import { useEffect, useState, type CSSProperties, type ReactNode } from 'react';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { usePressDrag } from '../gestures/use-press-drag.ts';
import { setReduceEffects, useReducedEffects } from '../gestures/reduced-effects.ts';
import { FONT_SCALE, setFontScale, useFontScale } from '../theme/font-scale.ts';
import { THEME_PRESETS } from '../theme/presets.ts';
import { startThemePreview } from '../theme/theme-preview.ts';
import { useTheme } from '../theme/use-theme.ts';
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './overlays/alert-dialog.tsx';
import { Alert, AlertDescription, AlertTitle } from './status/alert.tsx';
import { BootTerminal } from './brand/boot-terminal.tsx';
import { BrandAnimationStyles } from './brand/brand-animation-styles.tsx';
import { BrandMark } from './brand/brand-mark.tsx';
import { SarvikCrest, SecretKeyCrest } from './brand/crest.tsx';
import { StaticNoise } from './brand/static-noise.tsx';
import { Button, buttonClass } from './inputs/button.tsx';
import { ChannelSidebarView } from './panes/channel-sidebar-view.tsx';
import { Card, CardContent, CardDescription, CardFooter, CardHeader, CardTitle } from './card.tsx';
import { Checkbox } from './inputs/checkbox.tsx';
import { cn } from './cn.ts';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from './collapsible.ts';
import { CommandDialog, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from './menus/command.tsx';
import { ConfirmDialog } from './overlays/confirm-dialog.tsx';
import {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuLabel,
  ContextMenuRadioGroup,
  ContextMenuRadioItem,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuTrigger,
} from './menus/context-menu.tsx';
import {
  ChromeDialogContent,
  ChromeDialogFooter,
  ChromeDialogHeader,
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from './overlays/dialog.tsx';
import { Drawer, DrawerContent, DrawerTrigger } from './overlays/drawer.tsx';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './menus/dropdown-menu.tsx';
import { EmptyState } from './status/empty-state.tsx';
import { getFullscreenHintElement } from './overlays/fullscreen-hint.ts';
import { IconButton } from './inputs/icon-button.tsx';
import { Input, Textarea } from './inputs/input.tsx';
import { Label } from './inputs/label.tsx';
import { AvatarInitial } from './people/avatar-initial.tsx';
import { Avatar, AvatarFallback, AvatarImage } from './people/avatar.tsx';
import { ProfileCardContext, ProfileCardProvider, ProfilePreviewCard } from './people/profile-preview-card.tsx';
import { NamePlaceholder, UserName } from './people/user-name.tsx';
import { PillTabs } from './inputs/pill-tabs.tsx';
import { ErrorLine } from './status/error-line.tsx';
import { Pill } from './status/pill.tsx';
import { PointMenu, useContextMenuState } from './menus/point-menu.tsx';
import { PopoverButton } from './overlays/popover-on-demand.tsx';
import { Popover, PopoverContent, PopoverTrigger } from './overlays/popover.tsx';
import { Presence } from './overlays/presence.tsx';
import { QRCode } from './qr-code.tsx';
import { ScrollArea } from './panes/scroll-area.tsx';
import { SearchField } from './inputs/search-field.tsx';
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from './inputs/select.tsx';
import { SelectRow } from './settings/select-row.tsx';
import { SettingsRow } from './settings/settings-row.tsx';
import { SettingsSection } from './settings/settings-section.tsx';
import { SwitchRow } from './settings/switch-row.tsx';
import { Skeleton } from './status/skeleton.tsx';
import { Slider } from './inputs/slider.tsx';
import { Spinner } from './status/spinner.tsx';
import { SyncStatusIndicator } from './status/sync-status-indicator.tsx';
import { Switch } from './inputs/switch.tsx';
import { ToastAction } from './toasts/toast-action.tsx';
import { toast } from './toasts/toast.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from './overlays/tooltip.tsx';
import { UnreadDot } from './status/unread-dot.tsx';

const NOOR = `${'0a'.repeat(30)}7f3c`;
const AVATAR_URL = 'https://faces.example/ada.svg';
const AVATAR = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><path fill="#d95d39" d="M0 0h40v40H0z"/>
  <path fill="#f1a208" d="M0 40 40 0v40z"/><path fill="#202c59" d="M8 40a14 14 0 0 1 28 0z"/></svg>`;

export default function KitPage({ children }: { readonly children?: ReactNode }) {
  // No server has this image. It is put into the device's cache, as after an upload.
  const [avatarReady, setAvatarReady] = useState(false);
  useEffect(() => {
    rememberAttachmentBlob(AVATAR_URL, undefined, new Blob([AVATAR], { type: 'image/svg+xml' }));
    // oxlint-disable-next-line react/set-state-in-effect -- the avatars below have to come after the picture
    setAvatarReady(true);
  }, []);
  return (
    <main className="h-dvh overflow-y-auto bg-background">
      <BrandAnimationStyles />
      <div className="mx-auto grid max-w-5xl gap-8 p-4 pb-24 sm:p-8">
        <header className="flex items-center gap-4">
          <SarvikCrest size={56} />
          <h1 className="text-xl font-semibold">Kit</h1>
        </header>
        <Themes />
        <Inks />
        <Buttons />
        <Fields />
        <Choices />
        <SettingsRows />
        <Menus />
        <Dialogs />
        <Toasts />
        {avatarReady && <People />}
        <Notices />
        <Lists />
        <Columns />
        <Thresholds />
        {children}
      </div>
    </main>
  );
}

export function KitSection({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section className="grid gap-3">
      <h2 className="caps">{title}</h2>
      <div className="flex flex-wrap items-center gap-3">{children}</div>
    </section>
  );
}

function Themes() {
  const { theme, customTheme, setTheme, applyCustomTheme } = useTheme();
  const { enabled } = useReducedEffects();
  return (
    <KitSection title="Theme">
      {(['light', 'dark', 'system'] as const).map((mode) => (
        <Button key={mode} size="small" aria-pressed={theme === mode} onClick={() => setTheme(mode)}>
          {mode}
        </Button>
      ))}
      {Object.entries(THEME_PRESETS).map(([key, { label, emoji, colors }]) => (
        <Button
          key={key}
          size="small"
          variant="ghost"
          aria-pressed={theme === 'custom' && customTheme?.title === label}
          onClick={() => applyCustomTheme({ title: label, colors })}
        >
          {emoji} {label}
        </Button>
      ))}
      <Button
        size="small"
        onClick={() => startThemePreview({ title: 'Lantern', colors: THEME_PRESETS.lantern!.colors })}
      >
        Try Lantern on
      </Button>
      <Button size="small" aria-pressed={enabled} onClick={() => setReduceEffects(!enabled)}>
        Fewer effects
      </Button>
      <Slider
        aria-label="Size of all text"
        min={FONT_SCALE.min}
        max={FONT_SCALE.max}
        step={FONT_SCALE.step}
        value={useFontScale()}
        onValueChange={setFontScale}
      />
    </KitSection>
  );
}

const SURFACES = ['bg-background', 'bg-chrome', 'bg-chrome-deep', 'bg-card', 'bg-popover', 'bg-secondary', 'bg-wash'];
const INKS = [
  'text-foreground',
  'text-muted-foreground',
  'text-primary',
  'text-accent2',
  'text-destructive',
  'text-error',
  'text-success',
  'text-warning',
];

/** Every text colour must be readable on every surface in any theme. */
function Inks() {
  return (
    <KitSection title="Inks">
      {SURFACES.map((surface) => (
        <div key={surface} className={cn('grid gap-1 border border-line p-3 text-sm', surface)}>
          {INKS.map((ink) => (
            <span key={ink} className={ink}>
              {ink.replace('text-', '')}
            </span>
          ))}
        </div>
      ))}
      <span className="bg-primary p-3 text-primary-foreground">main action</span>
      <span className="bg-chrome">
        <span className="block bg-primary/16 p-3">current row</span>
      </span>
    </KitSection>
  );
}

function Buttons() {
  return (
    <KitSection title="Buttons">
      <Button variant="primary">Create</Button>
      <Button icon={<Plus className="size-4" />}>Add channel</Button>
      <Button variant="outline">Details</Button>
      <Button variant="ghost">Cancel</Button>
      <Button variant="destructive">Delete</Button>
      <Button variant="primary" size="large">
        Sign in
      </Button>
      <Button size="small">Retry</Button>
      <Button disabled>Disabled</Button>
      <Button variant="primary" busy>
        Saving
      </Button>
      <IconButton label="Search messages">
        <Search />
      </IconButton>
      <IconButton label="Notifications" aria-pressed>
        <Bell />
      </IconButton>
      <IconButton label="Voice message" disabled>
        <Mic />
      </IconButton>
    </KitSection>
  );
}

function Fields() {
  const [query, setQuery] = useState('antenna');
  return (
    <KitSection title="Fields">
      <div className="grid w-full gap-4 sm:grid-cols-2">
        <Labelled id="kit-name" label="Name">
          <Input id="kit-name" placeholder="weather-pictures" />
        </Labelled>
        <Labelled id="kit-key" label="Secret key">
          <Input id="kit-key" aria-invalid aria-describedby="kit-key-error" defaultValue="nsec1q8x" />
          <ErrorLine id="kit-key-error">That doesn’t look like a complete secret key.</ErrorLine>
        </Labelled>
        <Labelled id="kit-about" label="About">
          <Textarea id="kit-about" defaultValue="Passes over the coast and what we caught of them" />
        </Labelled>
        <div className="grid content-start gap-3">
          <SearchField value={query} onChange={setQuery} placeholder="Search members" hint="Ctrl K" />
          <SearchField busy value="mira" onChange={() => {}} placeholder="Search everywhere" />
          <Input disabled aria-label="Disabled" placeholder="Disabled" />
        </div>
      </div>
    </KitSection>
  );
}

function Labelled({
  id,
  label,
  children,
}: {
  readonly id: string;
  readonly label: string;
  readonly children: ReactNode;
}) {
  return (
    <div className="grid content-start gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children}
    </div>
  );
}

const TABS = [
  { id: 'all', label: 'All', icon: <Inbox /> },
  { id: 'people', label: 'People', icon: <Users /> },
  { id: 'channels', label: 'Channels', icon: <Hash /> },
] as const;

function SettingsRows() {
  const [isOn, setIsOn] = useState(true);
  const [level, setLevel] = useState('trusted');
  return (
    <KitSection title="Settings">
      <SettingsSection
        title="Media"
        info="Whoever loads a picture tells its site where they are."
        footer="These hold on this device."
        className="w-full max-w-2xl"
      >
        <SwitchRow label="Ask first" description="Pictures wait for a tap." checked={isOn} onCheckedChange={setIsOn} />
        <SelectRow
          stack
          label="Load pictures from"
          info="Moderators count as people you trust."
          value={level}
          options={[
            { value: 'trusted', label: 'People you trust' },
            { value: 'always', label: 'Everyone' },
          ]}
          onValueChange={setLevel}
        />
        <SettingsRow chevron icon={<Users />} tone="warning" label="Blocked people" value="3" onClick={() => {}} />
        <SettingsRow destructive icon={<Trash2 />} tone="destructive" label="Delete account" onClick={() => {}} />
      </SettingsSection>
    </KitSection>
  );
}

function Choices() {
  const [size, setSize] = useState(100);
  const [tab, setTab] = useState<(typeof TABS)[number]['id']>('people');
  return (
    <KitSection title="Choices">
      <Switch defaultChecked aria-label="Reduce effects" />
      <Switch aria-label="Pause animations" />
      <Switch disabled aria-label="Unavailable" />
      <Checkbox defaultChecked aria-label="Mentions" />
      <Checkbox aria-label="Replies" />
      <Slider aria-label="Text size" min={80} max={150} step={5} value={size} onValueChange={setSize} />
      <span className="num">{size}%</span>
      <Select defaultValue="en">
        <SelectTrigger aria-label="Language" className="w-40">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="system">System default</SelectItem>
          <SelectSeparator />
          <SelectGroup>
            <SelectLabel>Languages</SelectLabel>
            <SelectItem value="en">English</SelectItem>
            <SelectItem value="de">Deutsch</SelectItem>
            <SelectItem value="es">Español</SelectItem>
          </SelectGroup>
        </SelectContent>
      </Select>
      <PillTabs tabs={TABS} value={tab} onChange={setTab} className="max-w-full max-sm:w-full" />
    </KitSection>
  );
}

function Menus() {
  const menu = useContextMenuState();
  const [isDeleting, setDeleting] = useState(false);
  return (
    <KitSection title="Menus">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton label="More options">
            <Ellipsis />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start" className="min-w-52">
          <DropdownMenuLabel>weather-pictures</DropdownMenuLabel>
          <DropdownMenuItem>
            <Copy />
            Copy link
          </DropdownMenuItem>
          <DropdownMenuCheckboxItem checked>
            <Bell />
            Notifications
          </DropdownMenuCheckboxItem>
          <DropdownMenuRadioGroup value="all">
            <DropdownMenuRadioItem value="all">All messages</DropdownMenuRadioItem>
            <DropdownMenuRadioItem value="mentions">Only @mentions</DropdownMenuRadioItem>
          </DropdownMenuRadioGroup>
          <DropdownMenuSeparator />
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>Move to</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuItem>Rooftop</DropdownMenuItem>
              <DropdownMenuItem>Workshop</DropdownMenuItem>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          <DropdownMenuItem disabled>Archive</DropdownMenuItem>
          <DropdownMenuItem destructive onSelect={() => setDeleting(true)}>
            <Trash2 />
            Delete channel
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {isDeleting && (
        <ConfirmDialog
          title="Delete weather-pictures?"
          confirmLabel="Delete"
          tone="destructive"
          onCancel={() => setDeleting(false)}
          onConfirm={() => setDeleting(false)}
        />
      )}

      <ContextMenu>
        <ContextMenuTrigger className="rounded-lg border border-dashed border-line px-4 py-3">
          Right click or hold
        </ContextMenuTrigger>
        <ContextMenuContent className="min-w-52">
          <ContextMenuLabel>Bruno’s message</ContextMenuLabel>
          <ContextMenuItem>
            <Reply />
            Reply
          </ContextMenuItem>
          <ContextMenuCheckboxItem checked>Follow the thread</ContextMenuCheckboxItem>
          <ContextMenuSub>
            <ContextMenuSubTrigger>
              <Smile />
              React
            </ContextMenuSubTrigger>
            <ContextMenuSubContent>
              <ContextMenuItem>👍 Thumbs up</ContextMenuItem>
              <ContextMenuItem>🌊 Wave</ContextMenuItem>
            </ContextMenuSubContent>
          </ContextMenuSub>
          <ContextMenuSeparator />
          <ContextMenuRadioGroup value="day">
            <ContextMenuRadioItem value="hour">Remind me in an hour</ContextMenuRadioItem>
            <ContextMenuRadioItem value="day">Remind me tomorrow</ContextMenuRadioItem>
          </ContextMenuRadioGroup>
          <ContextMenuSeparator />
          <ContextMenuItem destructive>Delete</ContextMenuItem>
        </ContextMenuContent>
      </ContextMenu>

      <button type="button" className="rounded-lg border border-line px-4 py-3" onContextMenu={menu.onContextMenu}>
        One menu for a list
      </button>
      <PointMenu menu={menu}>
        <DropdownMenuItem>Reply</DropdownMenuItem>
        <DropdownMenuItem>Copy text</DropdownMenuItem>
      </PointMenu>

      <Popover>
        <PopoverTrigger asChild>
          <Button>Popover</Button>
        </PopoverTrigger>
        <PopoverContent aria-label="Next pass" className="p-4">
          Tonight at 21:40, 68° over the ridge.
        </PopoverContent>
      </Popover>

      <PopoverButton
        className={buttonClass()}
        card={{ 'aria-label': 'Last pass', className: 'p-4', children: 'It was cloudy.' }}
      >
        Popover on demand
      </PopoverButton>

      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant="ghost">Tooltip</Button>
        </TooltipTrigger>
        <TooltipContent>The last message was 9 hours ago.</TooltipContent>
      </Tooltip>
    </KitSection>
  );
}

function Dialogs() {
  const [confirming, setConfirming] = useState<'asked' | 'busy' | 'failed'>();
  const [searching, setSearching] = useState(false);
  return (
    <KitSection title="Dialogs">
      <Dialog>
        <DialogTrigger asChild>
          <Button>Dialog</Button>
        </DialogTrigger>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Invite members</DialogTitle>
            <DialogDescription>Anyone with the link can join until you revoke it.</DialogDescription>
          </DialogHeader>
          <Input aria-label="Invite link" defaultValue="https://ostrel.example/invite/…" />
          <ConfirmExample />
        </DialogContent>
      </Dialog>

      <Dialog>
        <DialogTrigger asChild>
          <Button>Framed dialog</Button>
        </DialogTrigger>
        <ChromeDialogContent title="Back up your key">
          <ChromeDialogHeader
            icon={<KeyRound />}
            tone="warning"
            title="Back up your key"
            description="Without it nobody can bring this account back."
          />
          <Input aria-label="Password" type="password" />
          <ChromeDialogFooter>
            <DialogClose asChild>
              <Button variant="ghost">Later</Button>
            </DialogClose>
            <Button variant="primary">Save file</Button>
          </ChromeDialogFooter>
        </ChromeDialogContent>
      </Dialog>

      <Button onClick={() => setConfirming('asked')}>Confirm</Button>
      {confirming && (
        <ConfirmDialog
          tone="destructive"
          icon={<LogOut />}
          title="Log out of this device?"
          description="Messages and keys kept here are erased. Your account and its history stay on your relays."
          confirmLabel="Log out"
          busy={confirming === 'busy'}
          error={confirming === 'failed' ? 'No relay answered. Nothing was changed.' : undefined}
          onCancel={() => setConfirming(undefined)}
          onConfirm={() => {
            setConfirming('busy');
            setTimeout(() => setConfirming((now) => now && 'failed'), 1_500);
          }}
        />
      )}

      <Drawer>
        <DrawerTrigger asChild>
          <Button>Drawer</Button>
        </DrawerTrigger>
        <DrawerContent title="Message actions">
          {['Reply', 'Copy text', 'Pin message'].map((action) => (
            <button key={action} type="button" className="menu-row cut">
              {action}
            </button>
          ))}
        </DrawerContent>
      </Drawer>

      <Button onClick={() => setSearching(true)}>Command menu</Button>
      <CommandDialog open={searching} onOpenChange={setSearching}>
        <CommandInput placeholder="Go to…" />
        <CommandList>
          <CommandEmpty>Nothing is called that.</CommandEmpty>
          <CommandGroup heading="Channels">
            {['weather-pictures', 'antennas', 'pass-times'].map((name) => (
              <CommandItem key={name} onSelect={() => setSearching(false)}>
                <Hash />
                {name}
              </CommandItem>
            ))}
          </CommandGroup>
        </CommandList>
      </CommandDialog>
    </KitSection>
  );
}

function ConfirmExample() {
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <Button variant="ghost">Revoke the link</Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Revoke the link?</AlertDialogTitle>
          <AlertDialogDescription>People who have it can no longer join with it.</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>Cancel</AlertDialogCancel>
          <AlertDialogAction>Revoke</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

function Toasts() {
  const fail = () =>
    toast({
      variant: 'destructive',
      title: 'Couldn’t update pins',
      description: 'No relay answered. Nothing was changed.',
      action: <ToastAction altText="Update the pins again">Retry</ToastAction>,
    });
  const upload = () => {
    const progress = toast({ title: 'Uploading', description: 'pass-2140.png', duration: Infinity });
    setTimeout(() => progress.update({ variant: 'success', title: 'Uploaded', duration: 3_000 }), 1_500);
  };
  const hint = () => {
    const notice = getFullscreenHintElement();
    notice.textContent = 'Press Esc to exit full screen';
    notice.togglePopover();
  };
  return (
    <KitSection title="Toasts">
      <Button onClick={() => toast({ title: 'Theme saved', description: 'It follows you to your other devices.' })}>
        Toast
      </Button>
      <Button onClick={fail}>Failure</Button>
      <Button onClick={upload}>Changing toast</Button>
      <Button onClick={hint}>Notice over a film</Button>
    </KitSection>
  );
}

function People() {
  return (
    <KitSection title="People">
      <Avatar>
        <AvatarImage src={AVATAR_URL} alt="Ada" />
        <AvatarFallback>
          <AvatarInitial name="Ada" />
        </AvatarFallback>
      </Avatar>
      <Avatar shape="🌸">
        <AvatarImage src={AVATAR_URL} alt="Ada, as a flower" />
      </Avatar>
      {['Bruno', '  clara', ''].map((name) => (
        <Avatar key={name} className="size-9">
          <AvatarFallback>
            <AvatarInitial name={name} />
          </AvatarFallback>
        </Avatar>
      ))}
      <span className="relative flex">
        <Avatar className="size-9">
          <AvatarFallback>
            <AvatarInitial name="Anonymous" pubkey={NOOR} />
          </AvatarFallback>
        </Avatar>
        <Presence state="online" label="Online" />
      </span>
      <span className="relative flex">
        <Avatar className="size-9">
          <AvatarFallback>
            <AvatarInitial name="Noor" />
          </AvatarFallback>
        </Avatar>
        <Presence state="away" label="Away" />
      </span>
      <ProfileCardContext value={() => <p className="p-4">Watches the sky over the ridge.</p>}>
        <ProfileCardProvider>
          <ProfilePreviewCard pubkey={NOOR}>
            <button type="button" className="underline underline-offset-3">
              <UserName pubkey={NOOR} />
            </button>
          </ProfilePreviewCard>
        </ProfileCardProvider>
      </ProfileCardContext>
      <NamePlaceholder />
      <b className="tinted" style={{ '--tint': '#f0a35e' } as CSSProperties}>
        <UserName name="Mira" />
      </b>
      <Pill>Mod</Pill>
      <UnreadDot label="Unread messages" />
    </KitSection>
  );
}

function Notices() {
  return (
    <KitSection title="Notices">
      <div className="grid w-full gap-3 sm:grid-cols-2">
        <Alert>
          <Bell />
          <AlertTitle>Notifications are off</AlertTitle>
          <AlertDescription>The browser refuses them for this page.</AlertDescription>
        </Alert>
        <Alert variant="destructive">
          <AlertTitle>No relay answered</AlertTitle>
          <AlertDescription>Nothing was changed. Try again when you are online.</AlertDescription>
        </Alert>
        <Card>
          <CardHeader>
            <CardTitle>Media servers</CardTitle>
            <CardDescription>Where your uploads live.</CardDescription>
          </CardHeader>
          <CardContent>
            <Collapsible>
              <CollapsibleTrigger className="underline underline-offset-3">Show the list</CollapsibleTrigger>
              <CollapsibleContent className="pt-2 font-mono text-sm">media-1.ostrel.example</CollapsibleContent>
            </Collapsible>
          </CardContent>
          <CardFooter>
            <Button size="small">Add a server</Button>
          </CardFooter>
        </Card>
        <EmptyState icon={<Inbox />} action={<Button size="small">Write a message</Button>}>
          Nobody has written to you yet.
        </EmptyState>
        <div className="flex items-center gap-3">
          <Skeleton className="size-9 rounded-full" />
          <Skeleton className="h-3 w-32" />
          <Spinner />
          <SyncStatusIndicator activities={SYNCING} />
        </div>
      </div>
    </KitSection>
  );
}

const SYNCING = [{ label: '#antennas', detail: '12 messages' }];

function Lists() {
  const [rows, setRows] = useState(() => Array.from({ length: 24 }, (_, at) => `channel-${at + 1}`));
  const [target, setTarget] = useState<string>();
  const drag = usePressDrag<string>({
    onPickup: () => {},
    onAim: (_, x, y) => {
      const row = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-row]');
      setTarget(row?.dataset.row);
    },
    onDrop: (row) => {
      if (target && target !== row) setRows((now) => moveBefore(now, row, target));
      setTarget(undefined);
    },
    onAbort: () => setTarget(undefined),
  });
  return (
    <KitSection title="A list to drag">
      <ScrollArea ref={drag.attachContainer} aria-label="Channels" className="h-48 w-60 bg-chrome p-2">
        {rows.map((row) => (
          <button
            key={row}
            type="button"
            data-row={row}
            onPointerDown={drag.begin(row)}
            className={cn('menu-row cut', drag.source === row && 'opacity-50', target === row && 'bg-wash-2')}
          >
            <Hash />
            {row}
          </button>
        ))}
      </ScrollArea>
      <Palette aria-hidden className="text-muted-foreground" />
    </KitSection>
  );
}

function moveBefore(rows: readonly string[], row: string, target: string): string[] {
  const others = rows.filter((each) => each !== row);
  return others.toSpliced(others.indexOf(target), 0, row);
}

/** The second column collapses to icons. */
function Columns() {
  const [isAdding, setIsAdding] = useState(false);
  const rows = ['noticeboard', 'antennas', 'pass-times'].map((name) => (
    <button key={name} type="button" aria-label={name} className="menu-row cut">
      <Hash />
      <span className="column-wide">{name}</span>
    </button>
  ));
  return (
    <KitSection title="Columns">
      <div className="flex flex-wrap gap-8 [&>aside]:h-80">
        <ChannelSidebarView
          title="Rooftop"
          subtitle="24 members"
          badge={<Pill>Open</Pill>}
          banner={<div className="size-full bg-linear-to-r from-accent2 to-primary" />}
          addChannelLabel="New channel"
          addChannelOpen={isAdding}
          onAddChannel={() => setIsAdding(!isAdding)}
        >
          {rows}
        </ChannelSidebarView>
        <ChannelSidebarView compactNavigation title="Ostrel" titleIcon={<SarvikCrest size={36} />} addChannelDisabled>
          {rows}
        </ChannelSidebarView>
      </div>
      <QRCode value="https://ostrel.example" size={160} />
    </KitSection>
  );
}

function Thresholds() {
  return (
    <KitSection title="Thresholds">
      <div className="relative isolate grid w-full justify-items-center gap-8 overflow-hidden p-8">
        <StaticNoise level={0.4} seed="kit" signal="2" />
        <SecretKeyCrest size={96} />
        <BrandMark lines={['Syncing your messages']} />
        <div className="w-full max-w-sm">
          <BootTerminal
            lines={[
              { id: 'a', text: 'closing secure channel', status: 'OK', tone: 'ok' },
              { id: 'b', text: 'purging local vault', status: '3/7' },
              { id: 'c', text: 'signing off' },
            ]}
          />
        </div>
      </div>
    </KitSection>
  );
}
