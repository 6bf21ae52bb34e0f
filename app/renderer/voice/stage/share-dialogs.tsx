/*
 * Leads the user from consent through the choice of a screen or window to the quality settings,
 * and from there to the start. The stage owns the current step, the settings, the error and the
 * busy flag; the components read them and answer by calling its methods, so nothing here opens or
 * closes a dialog directly. Only the typed video bitrate is held locally. Choosing a source merely
 * moves on to the settings, and sharing is asked for by the last button alone.
 */
import { AppWindow } from 'lucide-react';
import { useState } from 'react';
import type { DisplayMediaSource } from '../../../src/bridge/types';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { EmptyState } from '../../ui/empty-state';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { Select } from '../../ui/select';
import { SwitchField } from '../../ui/switch-field';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../ui/tabs';
import {
  resetScreenShareSettings,
  type ScreenShareSettings,
  selectScreenShareProfile,
  shareFrameRates,
  shareResolutions,
  videoBitrateLimits,
} from '../share-settings';
import styles from './share-dialogs.module.css';
import { useStage, useStageState } from './stage-context';

/** What the user is asked before their screen is shared. */
export function ShareDialogs() {
  const stage = useStage();
  const step = useStageState(({ shareStep }) => shareStep);
  // Serves the consent's refusal button and both dialogs when they ask to be closed. They stay
  // open until the stage changes its step, because `open` is derived from it.
  const cancel = () => stage.cancelShare();
  // The 'source' step covers two views: the list while no source is chosen, and the settings once
  // there is one. Going back removes the settings view, so its local text starts anew from the
  // stage's settings next time.
  return (
    <>
      <Dialog open={step?.kind === 'consent'} onOpenChange={(open) => !open && cancel()}>
        <DialogContent showCloseButton={false}>
          <DialogHeader title="Демонстрация экрана">
            Участники канала увидят выбранный экран или окно. Выберите только то, чем хотите поделиться.
            Система может запросить доступ к записи экрана.
          </DialogHeader>
          <p className={styles.quiet}>Можно будет запросить позже</p>
          <DialogFooter>
            <Button look="quiet" onClick={cancel}>
              Не сейчас
            </Button>
            <Button look="primary" onClick={() => void stage.chooseSource()}>
              Выбрать экран или окно
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      <Dialog open={step?.kind === 'source'} onOpenChange={(open) => !open && cancel()}>
        <DialogContent className={styles.dialog ?? ''} showCloseButton={false}>
          {step?.kind === 'source' &&
            (step.source ? <ShareSettings source={step.source} /> : <SourceChoice {...step} />)}
        </DialogContent>
      </Dialog>
    </>
  );
}

/**
 * Stands in both views of the second dialog, so an error stays visible when the user moves between
 * them. Without an error it renders nothing.
 */
function ShareError() {
  const error = useStageState((state) => state.error);
  return (
    error && (
      <div className={styles.error}>
        <Notice tone="error" title={error} />
      </div>
    )
  );
}

function CancelButton() {
  const stage = useStage();
  // While the stage is busy with the screen, this button can't cancel the operation.
  const isBusy = useStageState(({ isScreenBusy }) => isScreenBusy);
  return (
    <Button look="quiet" disabled={isBusy} onClick={() => stage.cancelShare()}>
      Отмена
    </Button>
  );
}

interface SourceChoiceProps {
  sources: readonly DisplayMediaSource[];
  /**
   * Only the tab that is open at first. Later switches stay inside the tabs, and the stage does
   * not hear of them.
   */
  type: DisplayMediaSource['type'];
}

function SourceChoice({ sources, type }: SourceChoiceProps) {
  // The `type` inside these filters is that of each source and hides the prop of the same name,
  // which is used further down for the first tab.
  const screens = sources.filter(({ type }) => type === 'screen');
  const windows = sources.filter(({ type }) => type === 'window');
  return (
    <>
      <DialogHeader title="Выберите экран или окно">
        После выбора откроются настройки. Захват и статус «В эфире» пока не запускаются.
      </DialogHeader>
      <ShareError />
      <Tabs defaultValue={type}>
        <TabsList aria-label="Источник">
          <TabsTrigger value="screen">
            Экраны <span className={styles.count}>{screens.length}</span>
          </TabsTrigger>
          <TabsTrigger value="window">
            Окна <span className={styles.count}>{windows.length}</span>
          </TabsTrigger>
        </TabsList>
        <TabsContent value="screen">
          <p className={styles.hint}>
            Экран показывает весь рабочий стол, включая другие приложения и уведомления.
          </p>
          <SourceGrid sources={screens} type="screen" />
        </TabsContent>
        <TabsContent value="window">
          <p className={styles.hint}>
            Окно показывает только выбранное приложение в пределах возможностей Windows.
          </p>
          <SourceGrid sources={windows} type="window" />
        </TabsContent>
      </Tabs>
      <DialogFooter>
        <CancelButton />
      </DialogFooter>
    </>
  );
}

interface SourceGridProps {
  sources: readonly DisplayMediaSource[];
  /**
   * An empty list can't tell what it would have held, so the kind is passed along to choose the
   * right message.
   */
  type: DisplayMediaSource['type'];
}

function SourceGrid({ sources, type }: SourceGridProps) {
  const stage = useStage();
  // Screens and windows need different advice: a missing screen points to the recording
  // permission, a missing window to an application that is not open as a normal window.
  if (sources.length === 0) {
    return type === 'screen' ? (
      <EmptyState icon={<AppWindow />} title="Нет доступных экранов">
        Проверьте разрешение Nadri на запись экрана в настройках конфиденциальности Windows.
      </EmptyState>
    ) : (
      <EmptyState icon={<AppWindow />} title="Нет доступных окон">
        Откройте нужное приложение обычным окном и повторите выбор.
      </EmptyState>
    );
  }
  // A click hands the whole source to the stage, which needs more than the id: the settings view
  // shows its name. Windows also carry their application's icon, or a general one if there is
  // none. The images have an empty `alt` because the name stands beside them as text.
  return (
    <div className={styles.sources}>
      {sources.map((source) => (
        <button
          key={source.id}
          type="button"
          title={source.name}
          className={styles.source}
          onClick={() => stage.selectSource(source)}
        >
          <img src={source.thumbnail} alt="" width={320} height={180} />
          <span>
            {type === 'window' &&
              (source.appIcon ? (
                <img src={source.appIcon} alt="" width={18} height={18} />
              ) : (
                <AppWindow size={18} aria-hidden="true" />
              ))}
            <b>{source.name}</b>
          </span>
        </button>
      ))}
    </div>
  );
}

/**
 * The order here is the order of the tabs. `satisfies` makes a profile without a name and
 * description a compile error, while the entries keep their own types.
 */
const PROFILES = {
  presentation: ['Презентация', 'Чёткий текст и интерфейсы при умеренной нагрузке.'],
  game: ['Игра', 'Высокая частота кадров для динамичного изображения.'],
  custom: ['Пользовательский', 'Собственные параметры качества и плавности.'],
} satisfies Record<ScreenShareSettings['profile'], [name: string, description: string]>;

/**
 * All lie within the accepted range of 64 to 192, but that range allows more: a stored 100 is
 * valid and not in this list. The select therefore gets the current value's text separately.
 */
const AUDIO_BITRATES = [64, 96, 128, 160, 192];

/**
 * The select works with strings, so the handlers turn the chosen value back into a number. 30 with
 * ' FPS' becomes the value '30' and the label '30 FPS'.
 */
const asOptions = (values: readonly (string | number)[], unit = '') =>
  values.map((value) => ({ value: String(value), label: `${value}${unit}` }));

/**
 * Edits go to the stage as complete settings and come back through its state. The profile decides
 * what can be edited: the presentation locks every field, the game opens the video bitrate and
 * system sound, and custom opens all, though the audio bitrate also needs system sound to be on.
 */
function ShareSettings({ source }: { source: DisplayMediaSource }) {
  const stage = useStage();
  const { capabilities } = stage.platform;
  const settings = useStageState((state) => state.settings);
  const isBusy = useStageState(({ isScreenBusy }) => isScreenBusy);
  const { profile, resolution, frameRate, videoBitrateKbps, audioBitrateKbps, systemAudio } = settings;
  // What the user types may be no valid number for a while.
  const [videoBitrate, setVideoBitrate] = useState(String(videoBitrateKbps));
  const isCustom = profile === 'custom';
  const isPresentation = profile === 'presentation';
  // Read from the stage on each render, without a subscription of its own; a change of the
  // settings renders this component again. Anything but null disables the start button.
  const problem = stage.settingsProblem;
  // For changes of the whole set, by a profile tab or a reset. The typed text must follow, or the
  // field would still show 8000 after a switch from the game to the presentation's 2500.
  const replace = (next: ScreenShareSettings) => {
    stage.changeSettings(next);
    setVideoBitrate(String(next.videoBitrateKbps));
  };
  // For single fields. The changes are laid over the settings of this render, and the typed
  // bitrate is left alone so that it does not change under the user's hands.
  const change = (changes: Partial<ScreenShareSettings>) => stage.changeSettings({ ...settings, ...changes });
  // There is one tab panel whose value follows the current profile, so all three profiles share
  // the same form. "Back" clears the chosen source and returns to the list, whereas cancelling
  // ends the whole request.
  return (
    <>
      <DialogHeader title="Настройте трансляцию">
        Источник: {source.name}. Трансляция начнётся только после подтверждения.
      </DialogHeader>
      <ShareError />
      <Tabs
        value={profile}
        onValueChange={(next: ScreenShareSettings['profile']) =>
          replace(selectScreenShareProfile(next, capabilities))
        }
      >
        <TabsList aria-label="Профиль">
          {Object.entries(PROFILES).map(([value, [name]]) => (
            <TabsTrigger key={value} value={value}>
              {name}
            </TabsTrigger>
          ))}
        </TabsList>
        <TabsContent value={profile} className={styles.form ?? ''}>
          <p className={styles.hint}>{PROFILES[profile][1]}</p>
          <Select
            label="Разрешение"
            value={resolution}
            disabled={!isCustom}
            options={shareResolutions.map((value) => ({
              value,
              label: value === 'source' ? 'Источник' : value,
            }))}
            onChange={(value) => change({ resolution: value })}
          />
          <Select
            label="Частота кадров"
            value={String(frameRate)}
            disabled={!isCustom}
            options={asOptions(shareFrameRates, ' FPS')}
            onChange={(value) => change({ frameRate: Number(value) as ScreenShareSettings['frameRate'] })}
          />
          <Field
            label="Видеобитрейт, Кбит/с"
            type="number"
            {...videoBitrateLimits}
            step={500}
            value={videoBitrate}
            disabled={isPresentation}
            onChange={({ target }) => {
              // The text is kept exactly as typed, while the stage gets the number. An emptied
              // field counts as 0, which is outside the range and blocks the start, yet the field
              // stays empty instead of jumping to "0". On the way to 8000, the 8 and 80 are
              // refused and 800 is already accepted.
              setVideoBitrate(target.value);
              change({ videoBitrateKbps: Number(target.value) });
            }}
          />
          <Select
            label="Аудиобитрейт, Кбит/с"
            value={String(audioBitrateKbps)}
            valueText={`${audioBitrateKbps} Кбит/с`}
            disabled={!isCustom || !systemAudio}
            options={asOptions(AUDIO_BITRATES, ' Кбит/с')}
            onChange={(value) => change({ audioBitrateKbps: Number(value) })}
          />
          <div className={styles.whole}>
            <Select
              label="Оптимизация"
              value={settings.optimization}
              disabled={!isCustom}
              options={[
                { value: 'detail', label: 'Чёткость текста' },
                { value: 'motion', label: 'Плавность движения' },
              ]}
              onChange={(optimization) => change({ optimization })}
            />
          </div>
          {capabilities.systemAudioCapture ? (
            <div className={styles.whole}>
              <SwitchField
                checked={systemAudio}
                disabled={isPresentation}
                onChange={(checked) =>
                  change({ systemAudio: checked, profile: profile === 'game' ? 'game' : 'custom' })
                }
              >
                Захватывать системный звук
              </SwitchField>
            </div>
          ) : (
            <p className={styles.hint}>Системный звук недоступен на этой платформе.</p>
          )}
        </TabsContent>
      </Tabs>
      {problem && (
        <div className={styles.problem}>
          <Notice tone="error" title={problem} />
        </div>
      )}
      <DialogFooter>
        <span className={styles.reset}>
          <Button look="quiet" disabled={isBusy} onClick={() => replace(resetScreenShareSettings())}>
            Сбросить настройки
          </Button>
        </span>
        <CancelButton />
        <Button disabled={isBusy} onClick={() => stage.selectSource(null)}>
          Назад
        </Button>
        <Button
          look="primary"
          busy={isBusy}
          busyLabel="Запускаем демонстрацию…"
          disabled={problem !== null}
          onClick={() => void stage.startShare()}
        >
          Начать демонстрацию
        </Button>
      </DialogFooter>
    </>
  );
}
