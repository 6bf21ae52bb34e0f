/*
 * Lets the user pick one screen or window and reports its id together with the choice about system
 * sound.
 */
import { useState } from 'react';
import type { DisplayMediaSource } from '../../../src/bridge/types';
import { CheckField } from '../../ui/check-field';
import styles from './screen-source-picker.module.css';

interface ScreenSourcePickerProps {
  /**
   * When empty, a hint about the recording permission is shown in place of the buttons.
   */
  sources: readonly DisplayMediaSource[];
  /** The system's sound can be sent along. */
  hasSystemAudio: boolean;
  /**
   * Blocks the source buttons; the sound checkbox stays usable.
   */
  disabled: boolean;
  onSelect: (sourceId: string, systemAudio: boolean) => void;
}

export function ScreenSourcePicker({ sources, hasSystemAudio, disabled, onSelect }: ScreenSourcePickerProps) {
  // Starts unticked, so sound goes along only after a deliberate choice. The tick outlives its
  // checkbox: should hasSystemAudio turn false later, onSelect still gets false, because both
  // values are combined at the click.
  const [systemAudio, setSystemAudio] = useState(false);
  return (
    <div className={styles.picker}>
      {hasSystemAudio && (
        <CheckField id="meeting-screen-audio" checked={systemAudio} onChange={setSystemAudio}>
          Передавать звук системы
        </CheckField>
      )}
      <p className={styles.hint}>Выберите только то окно или экран, которое хотите показать участникам.</p>
      {sources.length === 0 && (
        <p>Нет доступных экранов и окон. Проверьте разрешение Nadri на запись экрана.</p>
      )}
      <div className={styles.sources}>
        {sources.map(({ id, name, thumbnail }) => (
          <button
            key={id}
            type="button"
            className={styles.source}
            disabled={disabled}
            onClick={() => onSelect(id, hasSystemAudio && systemAudio)}
          >
            <img src={thumbnail} alt="" />
            <span>{name}</span>
          </button>
        ))}
      </div>
    </div>
  );
}
