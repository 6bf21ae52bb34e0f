/*
 * Shows the settings either as a dialog with the section list beside a pane or, in the phone
 * layout, as a page that holds the list or one section. SettingsDialog owns the chosen section,
 * the phone's page and the profile form, and both layouts get their section through the same
 * content function. State that follows from a new request or layout is set during render, not in
 * an effect, so an outdated section is never painted first. PhoneSettings adds what a dialog would
 * otherwise bring: focus handling, layers and the back gesture.
 */
import { APP_VERSION } from '@nadri/shared/configuration';
import { ChevronLeft, ChevronRight, LogOut } from 'lucide-react';
import { type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { SettingsSectionId } from '../core/page-actions';
import { AreaBoundary } from '../ui/area-boundary';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../ui/dialog';
import { MODAL_GESTURE_BOUNDARY } from '../ui/gesture-boundary';
import { useLayer } from '../ui/layers';
import { useEdgeBackGesture } from '../ui/use-edge-back-gesture';
import { AboutSettings } from './about-settings';
import { ApplicationSettings } from './application/application-settings';
import { KeybindingSettings } from './keybinding-settings';
import { LegalSettings } from './legal-settings';
import { MemorySettings } from './memory-settings';
import { SystemNotificationSettings } from './notification-settings';
import { ProfileForm } from './profile/profile-form';
import { ProfileSettings } from './profile/profile-settings';
import { type SettingsSection, settingsSections } from './sections';
import styles from './settings-dialog.module.css';
import { useSettingsServices } from './settings-services';
import { SoundSettings } from './sound/sound-settings';

interface SettingsDialogProps {
  /** A new object each time the settings are opened; null while they are closed. */
  request: { readonly section?: SettingsSectionId | undefined } | null;
  phoneLayout: boolean;
  /** Without it there is no such section. */
  securityContent?: ReactNode;
  onClose: () => void;
}

export function SettingsDialog({ request, phoneLayout, securityContent, onClose }: SettingsDialogProps) {
  const services = useSettingsServices();
  const { capabilities } = services.platform;
  // The last request that was taken in. Requests are compared by identity, so asking for the same
  // section twice still navigates the second time.
  const [handled, setHandled] = useState<SettingsDialogProps['request']>(null);
  const [section, setSection] = useState<SettingsSectionId>('profile');
  // Null stands for the list of sections, which only the phone layout shows as a page of its own.
  const [phonePage, setPhonePage] = useState<SettingsSectionId | null>(null);
  const [wasPhoneLayout, setWasPhoneLayout] = useState(phoneLayout);
  // Security needs its content from the caller. Any other section is kept if it has no condition
  // or its condition accepts the capabilities.
  const sections = settingsSections.filter(
    ({ id, isOffered }) => (id !== 'security' || securityContent) && (!isOffered || isOffered(capabilities)),
  );
  const find = (id: SettingsSectionId | null | undefined) => sections.find((row) => row.id === id);
  // Setting handled in the same pass is what ends the loop of renders. A request for 'sound' sets
  // both section and phonePage to 'sound'. A request without a section leaves the desktop on the
  // section used last and starts the phone at the list. A section that isn't offered also leads
  // the phone to the list.
  if (request && request !== handled) {
    setHandled(request);
    if (request.section) setSection(request.section);
    setPhonePage(find(request.section)?.id ?? null);
  }
  // Sets both values, so that the desktop pane shows the section last opened on the phone after a
  // change of layout.
  const open = (id: SettingsSectionId) => {
    setSection(id);
    setPhonePage(id);
  };
  // The chosen section may not be offered here, and then the first one takes its place. The
  // assertion holds because 'profile' has no condition and so is always in the list.
  const current = find(section) ?? sections[0]!;
  if (phoneLayout !== wasPhoneLayout) {
    // The user goes on where they were, with what they have typed.
    setWasPhoneLayout(phoneLayout);
    // Only an open dialog moves to a page. Going the other way needs nothing, as open has already
    // recorded the section.
    if (phoneLayout && request) setPhonePage(current.id);
  }
  const shownId = phoneLayout ? phonePage : current.id;
  // Stays true when switching between profile and privacy, so the memo below keeps one form for
  // both. Any other section, and the phone's list, makes it false and lets the form go; coming
  // back creates a new one, which loads again.
  const showsProfile = shownId !== null && paneOf(shownId) === 'profile';
  // biome-ignore lint/correctness/useExhaustiveDependencies: each opening begins with a form of its own
  const profileForm = useMemo(
    () => (showsProfile ? new ProfileForm(services) : null),
    [showsProfile, handled, services],
  );
  const content = (shown: SettingsSection) => (
    <AreaBoundary place={shown.id}>
      <SectionContent
        section={shown}
        profileForm={profileForm}
        securityContent={securityContent}
        phoneLayout={phoneLayout}
        onOpen={find('keybindings') && open}
        onClose={onClose}
      />
    </AreaBoundary>
  );

  // The page is mounted only while there is a request, so closing runs the cleanups in
  // PhoneSettings. The content function is passed as its child and called with the page to show.
  if (phoneLayout) {
    return (
      request && (
        <PhoneSettings
          sections={sections}
          page={find(phonePage) ?? null}
          onOpen={open}
          onBack={() => setPhonePage(null)}
          onClose={onClose}
        >
          {content}
        </PhoneSettings>
      )
    );
  }
  // Whether the dialog is open follows from the request alone. Its own wish to close is only
  // reported through onClose, and the caller then has to set the request to null.
  return (
    <Dialog open={request !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent
        className={styles.box}
        overlayClassName={styles.overlay}
        mobilePresentation="full-height"
      >
        <div className={styles.layout}>
          <div className={styles.side}>
            <DialogHeader title="Настройки">Nadri {APP_VERSION}</DialogHeader>
            <SectionList sections={sections} current={current.id} onOpen={open} />
          </div>
          <div key={paneOf(current.id)} className={styles.pane}>
            {content(current)}
          </div>
        </div>
      </DialogContent>
    </Dialog>
  );
}

/** Profile and privacy are one form: changes are kept when switching between them. */
const paneOf = (id: SettingsSectionId): SettingsSectionId => (id === 'privacy' ? 'profile' : id);

interface SectionListProps {
  sections: readonly SettingsSection[];
  /**
   * Passed by the desktop only. Without it the rows get an arrow, as each then leads to another
   * page.
   */
  current?: SettingsSectionId;
  /** Of the phone's list: where the focus returns to. */
  lastOpen?: SettingsSectionId | null;
  onOpen: (id: SettingsSectionId) => void;
}

/**
 * The autofocus works on mount only. That is enough for the phone, where the list is mounted anew
 * each time the user comes back from a section. On the first visit lastOpen is null and no row
 * takes the focus.
 */
function SectionList({ sections, current, lastOpen, onOpen }: SectionListProps) {
  return (
    <nav aria-label="Разделы настроек" className={styles.sections}>
      {sections.map(({ id, label, icon: Icon }) => (
        <button
          key={id}
          type="button"
          // biome-ignore lint/a11y/noAutofocus: the user comes back from this section
          autoFocus={id === lastOpen}
          aria-current={id === current ? 'page' : undefined}
          onClick={() => onOpen(id)}
        >
          <Icon size={18} aria-hidden="true" />
          <span>{label}</span>
          {!current && <ChevronRight size={18} aria-hidden="true" />}
        </button>
      ))}
    </nav>
  );
}

interface PhoneSettingsProps {
  sections: readonly SettingsSection[];
  page: SettingsSection | null;
  onOpen: (id: SettingsSectionId) => void;
  onBack: () => void;
  onClose: () => void;
  children: (shown: SettingsSection) => ReactNode;
}

/** A page in place of a dialog: the list of sections, or one of them. */
function PhoneSettings({ sections, page, onOpen, onBack, onClose, children }: PhoneSettingsProps) {
  const titleId = useId();
  const detail = useRef<HTMLDivElement>(null);
  // Outlives the return to the list, when page is already null. A ref is enough, as the value is
  // read by the render that the return causes anyway.
  const lastPage = useRef<SettingsSectionId>(null);
  const pageId = page?.id;
  // This effect must stay above the next one, which may move the focus at once: here activeElement
  // is still what the user had before the settings. On unmount the focus goes back there only if
  // it has fallen to the body, so an element that took it meanwhile keeps it.
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null;
    return () => {
      if (document.activeElement === document.body) opener?.focus();
    };
  }, []);
  // The first button inside the detail view is the one that goes back. On the list there is
  // nothing to do here, as SectionList focuses the row of lastPage itself.
  useEffect(() => {
    if (!pageId) return;
    lastPage.current = pageId;
    detail.current?.querySelector('button')?.focus();
  }, [pageId]);
  // The settings as a whole form one layer and an open section a second one. Closing the second
  // only returns to the list, while closing the first leaves the settings.
  useLayer(true, { modal: true, close: onClose });
  useLayer(page !== null, { modal: true, close: onBack });
  const edgeBack = useEdgeBackGesture({
    enabled: page !== null,
    onBack,
    // A function, because the detail element exists only while a section is open and is a
    // different one after each return.
    surface: () => detail.current,
    respectModalGestureBoundary: false,
  });
  return (
    <section
      {...{ [MODAL_GESTURE_BOUNDARY]: '' }}
      className={styles.page}
      aria-label="Настройки"
      data-phone-view={page ? 'detail' : 'root'}
      {...edgeBack}
    >
      {page ? (
        <div ref={detail} className={styles.detail}>
          <header className={styles.back}>
            <Button look="quiet" onClick={onBack}>
              <ChevronLeft size={20} aria-hidden="true" />
              {page.label}
            </Button>
          </header>
          <div key={paneOf(page.id)} className={styles.pane}>
            {children(page)}
          </div>
        </div>
      ) : (
        <div className={styles.root}>
          <header>
            <h2 id={titleId}>Настройки</h2>
            <p>Nadri {APP_VERSION}</p>
          </header>
          <SectionList sections={sections} lastOpen={lastPage.current} onOpen={onOpen} />
        </div>
      )}
    </section>
  );
}

interface SectionContentProps {
  section: SettingsSection;
  profileForm: ProfileForm | null;
  securityContent: ReactNode;
  phoneLayout: boolean;
  /**
   * Undefined where the key bindings section isn't offered, so the sound section gets no handler
   * that leads there.
   */
  onOpen: ((id: SettingsSectionId) => void) | undefined;
  onClose: () => void;
}

/**
 * Chooses the component by id. Signing out is added under the profile on the phone only, not under
 * privacy.
 */
function SectionContent({
  section,
  profileForm,
  securityContent,
  phoneLayout,
  onOpen,
  onClose,
}: SectionContentProps) {
  const { logout } = useSettingsServices();
  switch (section.id) {
    case 'profile':
    case 'privacy':
      return (
        <>
          {profileForm && <ProfileSettings form={profileForm} section={section.id} title={section.label} />}
          {phoneLayout && section.id === 'profile' && (
            <Button
              look="danger"
              wide
              onClick={() => {
                // The settings are asked to close before logout runs.
                onClose();
                logout();
              }}
            >
              <LogOut size={18} aria-hidden="true" />
              Выйти
            </Button>
          )}
        </>
      );
    case 'sound':
      return <SoundSettings onOpenKeybindings={onOpen && (() => onOpen('keybindings'))} />;
    case 'keybindings':
      return <KeybindingSettings />;
    case 'notifications':
      return <SystemNotificationSettings />;
    case 'application':
      return <ApplicationSettings />;
    case 'memory':
      return <MemorySettings />;
    // Reached only with content, since the list drops this section without it.
    case 'security':
      return securityContent;
    case 'legal':
      return <LegalSettings />;
    // Takes 'about' and also any id added to the list without a case of its own.
    default:
      return <AboutSettings />;
  }
}
