/*
 * Offers to install the web app, either through the browser's own prompt or with written
 * instructions. InstallPromotion decides from the controller's state whether and how, and
 * Promotion draws the offer and handles its two buttons. Since the offer can vanish under the
 * user's focus, the code takes care to put the focus somewhere that remains.
 */
import { MessageSquare, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { InstallHelp } from '../../platform/browser/install-help';
import type { WebAppController } from '../../platform/browser/web-app-controller';
import { Button } from '../../ui/button';
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import styles from './install-promotion.module.css';
import { Offer } from './offer';

/** Where the focus goes when what had it is gone. */
function focusAppFrame(): void {
  // The frame has tabIndex -1 in App, so a script can focus it though Tab doesn't reach it.
  // Without preventScroll the page could jump.
  document.querySelector<HTMLElement>('.app-shell')?.focus({ preventScroll: true });
}

export function InstallPromotion({ webApp }: { webApp: WebAppController }) {
  const { canPrompt, installHelp, error, ...state } = useStore(webApp.state);
  const isUnwanted = state.standalone || state.installed || state.promotionDismissed;
  // These reasons pass: the offer comes back when they do. Hiding unmounts Promotion, so
  // instructions that were open are closed on its return.
  const isInTheWay = state.occupied || state.updateAvailable || error !== null;
  // The browser's prompt goes before instructions when both are possible. With neither, there is
  // nothing to offer and nothing is rendered.
  const method = canPrompt ? 'prompt' : installHelp;
  return isUnwanted || isInTheWay || !method ? null : <Promotion webApp={webApp} method={method} />;
}

function Promotion({ webApp, method }: { webApp: WebAppController; method: InstallHelp | 'prompt' }) {
  const [instructionsOpen, setInstructionsOpen] = useState(false);
  // React sets the ref to null when the button goes, which install uses to tell whether the offer
  // is still there.
  const action = useRef<HTMLButtonElement>(null);
  const install = async () => {
    await webApp.install();
    // If the offer is still shown after the attempt, the focus returns to its button. Otherwise
    // the button is gone and the app frame takes it.
    if (action.current) action.current.focus();
    else focusAppFrame();
  };
  return (
    <Offer
      icon={MessageSquare}
      title="Установите Nadri"
      text="Быстрый запуск, отдельное окно и удобнее пользоваться с телефона."
      aria-label="Установка Nadri"
      data-install-method={method}
    >
      <Button
        ref={action}
        look="primary"
        small
        aria-label="Установить Nadri"
        onClick={() => (method === 'prompt' ? void install() : setInstructionsOpen(true))}
      >
        Установить
      </Button>
      <Button
        look="icon"
        small
        className={styles.dismiss}
        aria-label="Скрыть предложение установки Nadri до перезагрузки страницы"
        onClick={() => {
          webApp.dismissPromotion();
          // Dismissing removes the very button that was pressed, so the focus moves to the frame
          // instead of being lost.
          focusAppFrame();
        }}
      >
        <X aria-hidden="true" />
      </Button>
      {method !== 'prompt' && (
        <Dialog open={instructionsOpen} onOpenChange={setInstructionsOpen}>
          <DialogContent showCloseButton={false} finalFocus={action}>
            <DialogHeader title={method === 'safari-mac' ? 'Установить Nadri на Mac' : 'Установить Nadri'}>
              Добавьте Nadri через меню браузера.
            </DialogHeader>
            <Instructions help={method} />
            <DialogFooter>
              <DialogClose render={<Button />}>Закрыть</DialogClose>
            </DialogFooter>
          </DialogContent>
        </Dialog>
      )}
    </Offer>
  );
}

/**
 * iOS gets numbered steps. The other kinds share one layout, a main way and a smaller hint, and
 * whatever isn't 'safari-mac' gets the general browser text.
 */
function Instructions({ help }: { help: InstallHelp }) {
  if (help === 'ios') {
    return (
      <ol className={styles.steps}>
        <li>Нажмите кнопку «Поделиться».</li>
        <li>Выберите «На экран Домой».</li>
        <li>Нажмите «Добавить».</li>
      </ol>
    );
  }
  const [way, hint] =
    help === 'safari-mac'
      ? [
          'Safari → Файл → Добавить в Dock',
          'Также можно: Поделиться → Добавить в Dock. Требуется macOS Sonoma или новее.',
        ]
      : [
          'Откройте меню браузера и выберите «Установить Nadri» или «Установить приложение», если такой пункт доступен.',
          'В Chrome на компьютере: меню ⋮ → «Трансляция, сохранение и отправка» → «Установить страницу как приложение».',
        ];
  return (
    <div className={styles.way}>
      <p>{way}</p>
      <small>{hint}</small>
    </div>
  );
}
