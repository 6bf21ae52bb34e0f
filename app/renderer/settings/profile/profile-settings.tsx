/*
 * Draws the profile and privacy halves of one form, whose values live in the store of a
 * ProfileForm handed in by the caller. The components read that store and send each change back
 * through edit or editPrivacy, so no field value is kept in React state here. ProfileSettings asks
 * for the data if the store has none, then shows a loading text, a notice or the chosen half with
 * its save button. Avatar uploads and removals call the form directly and do not wait for that
 * button.
 */
import {
  type DisplayNameMode,
  type PrivacySettings,
  publicProfileUrl,
  type Visibility,
} from '@nadri/api-client';
import { Link } from 'lucide-react';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { profileAvatarUrl } from '../../content/profile-links';
import { Button } from '../../ui/button';
import { Field } from '../../ui/field';
import { AVATAR_TYPES, FileChooser } from '../../ui/file-chooser';
import { Notice } from '../../ui/notice';
import { Select } from '../../ui/select';
import { LoadingText } from '../../ui/skeleton';
import { UserAvatar } from '../../ui/user-avatar';
import { FieldGrid, Hint, SettingsCard, SettingsSectionHeader, Shown } from '../section-parts';
import { useSettingsServices } from '../settings-services';
import {
  isUsernameAllowed,
  type LoadedProfile,
  type ProfileForm,
  usernameError,
  valuesOf,
} from './profile-form';
import styles from './profile-settings.module.css';

/**
 * The order here is the order of the options on screen. The same list also gives the text for the
 * current value through labelOf.
 */
const displayNameModes: readonly { value: DisplayNameMode; label: string }[] = [
  { value: 'username', label: 'Имя пользователя' },
  { value: 'firstName', label: 'Имя' },
  { value: 'lastName', label: 'Фамилия' },
  { value: 'fullName', label: 'Имя и фамилия' },
];

const privacyOptions: readonly { value: Visibility; label: string }[] = [
  { value: 'everyone', label: 'Все' },
  { value: 'contacts', label: 'Только контакты' },
  { value: 'nobody', label: 'Никто' },
];
/**
 * Keeps the first two entries, 'everyone' and 'contacts', so it depends on the order of
 * privacyOptions: an entry put before them would change what is offered for messages.
 */
const messagePermissionOptions = privacyOptions.slice(0, 2);

/** A newer version may have saved a choice that this one doesn't offer. */
const labelOf = <Value,>(value: Value, options: readonly { value: Value; label: string }[]): string =>
  options.find((option) => option.value === value)?.label ?? 'Другое';

type PrivacyField = keyof PrivacySettings;
/**
 * Each group becomes one card, in this order. The legend is also the card's React key, so two
 * groups must not share one. A privacy field that is missing from this table gets no control on
 * the page.
 */
const privacyGroups: readonly [legend: string, fields: readonly [PrivacyField, label: string][]][] = [
  [
    'Чаты',
    [
      ['contactVisibility', 'Кто видит контакты'],
      ['nameVisibility', 'Кто видит имя'],
      ['lastSeenVisibility', 'Кто видит время последнего посещения'],
      ['messagePermission', 'Кто может писать'],
    ],
  ],
  [
    'Приглашения',
    [
      ['groupInvitePermission', 'Кто может добавлять в групповые чаты'],
      ['communityInvitePermission', 'Кто может приглашать в сообщества'],
      ['voiceChannelInvitePermission', 'Кто может приглашать в голосовые каналы'],
    ],
  ],
  [
    'Голос',
    [
      ['voiceProfileVisibility', 'Кто может находить и видеть профиль через раздел «Голос»'],
      ['callPermission', 'Кто может звонить'],
    ],
  ],
];

interface ProfileSettingsProps {
  /** Kept when the window changes its layout. */
  form: ProfileForm;
  /** Which half of the one form is shown. */
  section: 'profile' | 'privacy';
  title: string;
}

export function ProfileSettings({ form, section, title }: ProfileSettingsProps) {
  // One error field serves both loading and saving. Whether a profile is present tells them apart:
  // without one the notice offers a retry through form.load, with one it can only be dismissed and
  // the fields stay on the page.
  const { profile, loading, saving, saved, error } = useStore(form.state);
  // Loads only when the store has no profile yet, so mounting again with the same form does not
  // fetch over values that are already there. What form.show returns is handed to React as the
  // cleanup, so it runs on unmount or when another form is passed in.
  useEffect(() => {
    if (!form.state.getState().profile) form.load();
    return form.show();
  }, [form]);

  // The search for an invalid field runs right after save has been called, without waiting for its
  // promise, so it finds the fields already marked invalid on screen. It can't be moved behind an
  // await: React clears currentTarget once the handler has returned. The form has noValidate, so
  // the browser's own checks of pattern and length don't hold back the submit.
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    void form.save();
    event.currentTarget.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
  };
  return (
    <>
      <SettingsSectionHeader title={title}>
        {section === 'profile'
          ? 'Имя, аватар и контактные данные, которые используются в Nadri.'
          : 'Управление видимостью профиля и разрешениями на сообщения.'}
      </SettingsSectionHeader>
      {loading && <LoadingText>Загрузка профиля</LoadingText>}
      {!loading && error && (
        <Shown key={error} at="center">
          <Notice
            tone="error"
            title={profile ? 'Не удалось сохранить изменения' : 'Не удалось загрузить'}
            onClose={profile ? form.dismissError : undefined}
            onRetry={profile ? undefined : form.load}
          >
            {error}
          </Notice>
        </Shown>
      )}
      {!loading && saved && (
        <Shown at="center">
          <Notice tone="success" title="Профиль обновлён" />
        </Shown>
      )}
      {!loading && profile && (
        <form className={styles.form} noValidate onSubmit={submit}>
          {section === 'profile' ? (
            <ProfileHalf form={form} profile={profile} />
          ) : (
            <PrivacyHalf form={form} profile={profile} />
          )}
          <Button type="submit" look="primary" busy={saving} className={styles.save}>
            Сохранить
          </Button>
        </form>
      )}
    </>
  );
}

interface HalfProps {
  form: ProfileForm;
  profile: LoadedProfile;
}

function ProfileHalf({ form, profile }: HalfProps) {
  const fields = valuesOf(profile.fields);
  const { username, firstName, displayNameMode } = fields;
  // Builds the value and change handler that the four text fields spread into their props. The
  // name is limited to keys that hold text, as displayNameMode goes through a Select instead.
  const text = (name: 'username' | 'firstName' | 'lastName' | 'phone') => ({
    value: fields[name] ?? '',
    // An empty input is stored as null, and the line above turns null back into an empty string to
    // keep the input controlled. Clearing the phone field sends { phone: null }, while typing
    // 'Анна' as first name sends { firstName: 'Анна' }.
    onChange: (event: { target: { value: string } }) => form.edit({ [name]: event.target.value || null }),
  });
  return (
    <>
      <Avatar
        form={form}
        userId={profile.userId}
        avatarUrl={profile.avatarUrl}
        label={firstName || username || 'Профиль'}
      />
      <div className={styles.username}>
        <Field
          label="Имя пользователя"
          hint="3–32 символа: латиница, цифры, точка и нижнее подчёркивание."
          error={isUsernameAllowed(username) ? null : usernameError}
          autoComplete="username"
          placeholder="nadri.user"
          minLength={3}
          maxLength={32}
          pattern="[A-Za-z0-9._]+"
          spellCheck={false}
          {...text('username')}
        />
        <PublicLink key={username} username={profile.fields.stored.username} />
      </div>
      <FieldGrid>
        <Field label="Имя" autoComplete="given-name" {...text('firstName')} />
        <Field label="Фамилия" autoComplete="family-name" {...text('lastName')} />
        <Field
          label="Телефон"
          type="tel"
          autoComplete="tel"
          placeholder="+7 999 999-99-99"
          hint="Сохраним формат для отображения и нормализуем номер для поиска."
          {...text('phone')}
        />
        <Select
          label="Отображаемое имя"
          value={displayNameMode}
          valueText={labelOf(displayNameMode, displayNameModes)}
          options={displayNameModes}
          onChange={(mode) => form.edit({ displayNameMode: mode })}
        />
      </FieldGrid>
    </>
  );
}

interface AvatarProps extends Pick<LoadedProfile, 'userId' | 'avatarUrl'> {
  form: ProfileForm;
  label: string;
}

/**
 * The visible button passes its click on to the file chooser through a ref, and the chosen file
 * goes straight to form.uploadAvatar. Removal is disabled while an avatar request is running and
 * when there is no avatar to remove.
 */
function Avatar({ form, userId, avatarUrl, label }: AvatarProps) {
  const { usersApi } = useSettingsServices();
  // The selector narrows the subscription to one flag, so other changes in the store don't
  // re-render this component by themselves.
  const busy = useStore(form.state, ({ avatarBusy }) => avatarBusy);
  const picker = useRef<HTMLInputElement>(null);
  return (
    <fieldset className={styles.avatar}>
      <legend className="visually-hidden">Аватар</legend>
      <UserAvatar
        userId={userId}
        avatarUrl={profileAvatarUrl(usersApi, avatarUrl)}
        label={label}
        imageAlt="Аватар профиля"
        className={styles.face}
      />
      <div>
        <FileChooser
          ref={picker}
          aria-label="Файл аватара"
          accept={AVATAR_TYPES}
          onChoose={([file]) => void form.uploadAvatar(file)}
        />
        <Button small busy={busy} onClick={() => picker.current?.click()}>
          Загрузить
        </Button>{' '}
        <Button small look="quiet" disabled={busy || !avatarUrl} onClick={form.removeAvatar}>
          Удалить
        </Button>
        <Hint>JPEG, PNG, WebP или GIF. Сервер уменьшит широкую сторону до 400 пикселей.</Hint>
      </div>
    </fieldset>
  );
}

/**
 * The caller passes the stored username, so the link doesn't follow what is being typed. It keys
 * this element by the username in the field, so each edit there mounts it anew and drops the
 * status of an earlier copy.
 */
function PublicLink({ username }: { username: string | null }) {
  const { platform } = useSettingsServices();
  const [status, setStatus] = useState('');
  // Covers null and the empty string. It has to stay below the hooks, since their order must be
  // the same whether or not a name is set.
  if (!username) return <Hint>Задайте имя пользователя, чтобы получить публичную ссылку на профиль.</Hint>;
  const url = publicProfileUrl(username);
  // Both outcomes end up as text in the output element, which screen readers announce as a status.
  // A rejected copy is caught here and leaves the link in place for another try.
  const copy = async () => {
    try {
      await platform.copyText(url);
      setStatus('Ссылка на профиль скопирована.');
    } catch {
      setStatus('Не удалось скопировать ссылку. Попробуйте ещё раз.');
    }
  };
  return (
    <div className={styles.link}>
      <Button look="link" title="Скопировать ссылку" onClick={copy}>
        <Link size={16} aria-hidden="true" />
        {url}
      </Button>
      <output>{status}</output>
    </div>
  );
}

/**
 * The label is looked up in the full list even for messagePermission, whose choices are the
 * shorter one. A saved 'nobody' thus shows as 'Никто' although it can't be picked again. Each
 * change sends a single key, for example { callPermission: 'contacts' }.
 */
function PrivacyHalf({ form, profile }: HalfProps) {
  const privacy = valuesOf(profile.privacy);
  return privacyGroups.map(([legend, fields]) => (
    <SettingsCard key={legend} title={legend}>
      {fields.map(([field, label]) => (
        <Select
          key={field}
          label={label}
          value={privacy[field]}
          valueText={labelOf(privacy[field], privacyOptions)}
          options={field === 'messagePermission' ? messagePermissionOptions : privacyOptions}
          onChange={(value) => form.editPrivacy({ [field]: value })}
        />
      ))}
    </SettingsCard>
  ));
}
