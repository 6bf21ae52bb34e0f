/*
 * Gathers what the settings dialog needs from the signed-in account, the session, the chats and
 * the navigation. General services go down through a context, while the security section is built
 * here and handed over as content. The dialog is rendered even when there is no request, and then
 * gets null.
 */
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { useChats } from '../../chats/chats';
import { useSignedIn } from '../../core/account-context';
import { platformAdapter } from '../../core/page-services';
import { useSecurity } from '../../security/security';
import { SecuritySettings } from '../../security/security-settings';
import { SettingsDialog } from '../../settings/settings-dialog';
import { type SettingsServices, SettingsServicesContext } from '../../settings/settings-services';
import { session } from '../session/session';
import type { WindowDialog } from './navigation';
import { useNavigation, useNavigationState } from './navigation-context';

interface SettingsWindowProps {
  dialog: Extract<WindowDialog, { kind: 'settings' }> | null;
  onClose: () => void;
}

/** Connects the settings with the session and with the sections that other folders give. */
export function SettingsWindow({ dialog, onClose }: SettingsWindowProps) {
  const { services } = useSignedIn();
  const { trust } = useSecurity();
  const { showError } = useNavigation();
  const { outbox, drafts } = useChats();
  const outboxError = useStore(outbox.state, (state) => state.outboxError);
  const draftError = useStore(drafts.state, (state) => state.draftErrorMessage);
  // True for "tablet" as well as "phone", though the dialog takes it as phoneLayout.
  const isPage = useNavigationState(({ layout }) => layout !== 'wide');
  // Memoized so that a new outbox or draft error, which renders this component again, doesn't give
  // every reader of the context a new value.
  const settings = useMemo<SettingsServices>(
    () => ({
      usersApi: services.usersApi,
      authApi: services.authApi,
      webPushApi: services.webPushApi,
      platform: platformAdapter,
      updateUser: session.updateUser,
      // The result is dropped here, whereas onLogoutAll below hands the result of its call back to
      // the security section.
      logout: () => void session.logout(),
      showError,
    }),
    [services, showError],
  );
  return (
    <SettingsServicesContext value={settings}>
      <SettingsDialog
        request={dialog}
        phoneLayout={isPage}
        securityContent={
          <SecuritySettings
            storageMessages={[outboxError, draftError].filter((message) => message !== null)}
            onRecover={() => {
              // The settings are closed before the trust dialog is asked for, so that they don't
              // stay open behind it.
              onClose();
              trust.open();
            }}
            onLogoutAll={() => session.logout(true)}
            onStay={session.staySignedIn}
          />
        }
        onClose={onClose}
      />
    </SettingsServicesContext>
  );
}
