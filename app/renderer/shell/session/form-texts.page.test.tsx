/*
 * Takes a required email field through empty, malformed and valid, and checks the Russian text for
 * each failure.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { listenDuringTest } from '../../testing/listen-during-test';
import { installFormTexts } from './form-texts';

test('a field says in Russian what it lacks, and lets the form go once it has it', () => {
  listenDuringTest(installFormTexts);
  render(<input type="email" required />);
  const field = screen.getByRole<HTMLInputElement>('textbox');
  const messageAfter = (value: string) => {
    // The input event has to precede the check: it clears the earlier custom text, which would
    // keep even a valid address invalid.
    fireEvent.input(field, { target: { value } });
    return field.checkValidity() ? null : field.validationMessage;
  };
  expect(field.checkValidity()).toBe(false);
  expect(field.validationMessage).toBe('Заполните это поле.');
  expect(messageAfter('anna')).toBe('Введите адрес электронной почты.');
  expect(messageAfter('anna@nadri.example')).toBeNull();
});
