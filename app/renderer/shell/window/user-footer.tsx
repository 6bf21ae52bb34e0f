/*
 * Shows the signed-in person at the foot of the sidebar and, while the address is unconfirmed, a
 * button that asks for the confirmation letter again. The realtime client's connection flag is
 * copied into React state by `useConnected`, and that one value decides both the online mark and
 * whether the second line is the address or "Подключение…". The progress of sending and its notice
 * come in through props, so the component itself only reports the click.
 */
import type { User } from '@nadri/api-client';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { useEffect, useState } from 'react';
import { profileAvatarUrl } from '../../content/profile-links';
import { realtimeClient } from '../../core/page-services';
import { subscribeRealtime } from '../../core/realtime-subscription';
import { nameOfUser } from '../../core/user-record';
import { Button } from '../../ui/button';
import { Tooltip } from '../../ui/tooltip';
import { UserAvatar } from '../../ui/user-avatar';
import type { SessionView } from '../session/session-controller';
import { useNavigation } from './navigation-context';
import styles from './user-footer.module.css';

function useConnected(): boolean {
  const [connected, setConnected] = useState(realtimeClient.connected);
  useEffect(() => {
    // Reads the flag afresh instead of trusting the event's name, so one function serves both
    // events.
    const update = () => setConnected(realtimeClient.connected);
    // The connection can change between the first render and this effect, when nobody is listening
    // yet. Without this read the footer would show the old value until the next event.
    update();
    return subscribeRealtime(realtimeClient, { 'realtime:ready': update, disconnect: update });
  }, []);
  return connected;
}

interface UserFooterProps {
  /**
   * Only an `emailVerifiedAt` of exactly null counts as unconfirmed; undefined brings up neither
   * the warning nor the button.
   */
  user: User;
  verification: Pick<SessionView, 'verificationEmailSending' | 'verificationEmailNotice'>;
  onResendVerificationEmail: () => void;
}

/** Who is signed in. */
export function UserFooter({ user, verification, onResendVerificationEmail }: UserFooterProps) {
  const { openSettings } = useNavigation();
  const connected = useConnected();
  const name = nameOfUser(user);
  const person = (
    <>
      <UserAvatar
        userId={user.id}
        avatarUrl={profileAvatarUrl({ baseUrl: API_ORIGIN }, user.avatarUrl ?? null)}
        label={name}
        online={connected}
      />
      <span className={styles.text}>
        <b>{name}</b>
        <small>{connected ? user.email : 'Подключение…'}</small>
        {user.emailVerifiedAt === null && <small className={styles.unverified}>Почта не подтверждена</small>}
      </span>
    </>
  );
  return (
    <footer className={styles.footer}>
      <Tooltip text="Открыть профиль" side="top">
        <button
          type="button"
          className={styles.person}
          aria-label={`Открыть профиль ${name}`}
          onClick={() => openSettings('profile')}
        >
          {person}
        </button>
      </Tooltip>
      {user.emailVerifiedAt === null && (
        <div className={styles.verification}>
          <Button small busy={verification.verificationEmailSending} onClick={onResendVerificationEmail}>
            Отправить письмо повторно
          </Button>
          <output>{verification.verificationEmailNotice}</output>
        </div>
      )}
    </footer>
  );
}
