/*
 * Checks how errors of cameras and microphones become a kind and a text for the user, with made-up
 * errors, nested causes and real DOMExceptions.
 */
import { expect, test } from 'vitest';
import { cameraError, classifyMediaError, microphoneErrorText } from './media-errors';

const named = (name: string) => Object.assign(new Error(), { name });

test('the outermost known name decides the kind of a media error', () => {
  const outer = named('NotReadableError');
  outer.cause = named('NotAllowedError');
  expect(cameraError(outer).kind).toBe('unavailable');
  const circle = named('Strange');
  // An error that is its own cause must end the search instead of repeating it forever.
  circle.cause = circle;
  expect(classifyMediaError(circle)).toBe('other');
  expect(classifyMediaError({ cause: { failure: 'DeviceInUse', reasonName: 'NotFound' } })).toBe('not-found');
  expect(microphoneErrorText(new DOMException('', 'NotFoundError'))).toContain('не найден');
});

test('whoever has denied the browser its devices in the settings of the computer is sent there', () => {
  // The words "denied by system" in the message make the difference here; the name alone would
  // point a browser user to the site's permission.
  const denied = new DOMException('Permission denied by system', 'NotAllowedError');
  expect(microphoneErrorText(denied)).toContain('в настройках системы');
  expect(cameraError(denied).message).toContain('в настройках системы');
});
