/*
 * Offers to install the web application: a button where the browser can prompt, written steps
 * where it can't, and nothing where the application already runs standalone or the platform has no
 * web app controller.
 */
import { useStore } from 'zustand';
import type { WebAppController } from '../platform/browser/web-app-controller';
import { Button } from '../ui/button';
import { Disclosure } from '../ui/disclosure';
import { useSettingsServices } from './settings-services';

export function InstallAppHint() {
  const { webApp } = useSettingsServices().platform;
  return webApp && <Hint webApp={webApp} />;
}

/**
 * A component of its own, because the store hook needs a controller and hooks can't be called
 * conditionally.
 */
function Hint({ webApp }: { webApp: WebAppController }) {
  const { standalone, canPrompt } = useStore(webApp.state);
  if (standalone) return null;
  if (canPrompt) return <Button onClick={webApp.install}>Установить Nadri</Button>;
  return (
    <Disclosure summary="Установить Nadri">
      На iPhone и iPad: откройте меню «Поделиться» → «На экран Домой» и включите «Открывать как
      веб-приложение», если этот пункт доступен. На Mac в Safari: «Файл» → «Добавить в Dock». В Chrome или
      Edge: меню браузера → установка приложения.
    </Disclosure>
  );
}
