/*
 * Renders the about section: version and release channel, an install hint, an update check where
 * the platform reports an updater, and the emoji attribution with its addresses turned into links.
 * The platform adapter from the settings services supplies the updater flag, runs the check and
 * opens the links. The result of a check is kept only in the component's own state, so leaving the
 * section drops it.
 */
import emojiAttribution from 'virtual:emoji-attribution';
import { APP_VERSION } from '@nadri/shared/configuration';
import { useState } from 'react';
import type { DesktopUpdateState } from '../../src/bridge/types';
import { releaseChannelOf } from '../core/release-channel';
import { userErrorMessage } from '../core/user-error-message';
import { BrandMark } from '../ui/brand-mark';
import { Button } from '../ui/button';
import styles from './about-settings.module.css';
import { InstallAppHint } from './install-app-hint';
import { Facts, SettingsCard, SettingsSectionHeader } from './section-parts';
import { useSettingsServices } from './settings-services';
import { updateStatusText } from './updates/update-status-text';

/**
 * The capturing group makes split keep the matched addresses: a text, an address and then ", more"
 * give three parts, of which the middle one becomes the link. An address ends at white space or a
 * comma, so the comma stays plain text.
 */
export function AboutSettings() {
  const { platform } = useSettingsServices();
  return (
    <>
      <SettingsSectionHeader title="О приложении">
        Версия, канал выпуска и проверка обновлений Nadri.
      </SettingsSectionHeader>
      <section className={styles.card}>
        <header>
          <BrandMark className={styles.logo} />
          <div>
            <h3>Nadri</h3>
            <p>Закрытый командный мессенджер для Windows.</p>
          </div>
        </header>
        <Facts
          facts={[
            ['Версия', APP_VERSION],
            ['Канал', releaseChannelOf(APP_VERSION).label],
          ]}
        />
        <InstallAppHint />
        {platform.capabilities.updater && <UpdateCheck />}
      </section>
      <SettingsCard title="Изображения эмодзи">
        <p className={styles.attribution} lang="en">
          {emojiAttribution.split(/(https:\/\/[^\s,]+)/).map((part) =>
            part.startsWith('https://') ? (
              <a
                key={part}
                href={part}
                onClick={(event) => {
                  // The link must not navigate the application's own window; the platform opens
                  // the address instead.
                  event.preventDefault();
                  // A refused opening is dropped, so the click then simply has no effect.
                  platform.openExternal(part).catch(() => {});
                }}
              >
                {part}
              </a>
            ) : (
              part
            ),
          )}
        </p>
      </SettingsCard>
    </>
  );
}

function UpdateCheck() {
  const { platform } = useSettingsServices();
  // Kept apart from the result, so the previous status stays readable while a new check runs.
  const [checking, setChecking] = useState(false);
  const [state, setState] = useState<DesktopUpdateState | null>(null);
  const check = async () => {
    setChecking(true);
    try {
      setState(await platform.checkForUpdates());
    } catch (error) {
      const message = userErrorMessage(error);
      // A failed check becomes a state of the same shape as a successful one, so the status text
      // needs no separate error path.
      setState({ stage: 'error', currentVersion: APP_VERSION, revision: 0, message });
    }
    setChecking(false);
  };
  return (
    <div className={styles.updates}>
      <Button busy={checking} onClick={check}>
        Проверить обновления
      </Button>
      <output>{updateStatusText(state)}</output>
    </div>
  );
}
