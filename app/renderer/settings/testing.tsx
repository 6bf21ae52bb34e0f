import { render } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { PlatformAdapter } from '../platform/platform';
import { type SettingsServices, SettingsServicesContext } from './settings-services';

/** Shows a section on a platform that has only the members under test. */
export function renderSection(section: ReactNode, platform: Partial<PlatformAdapter>) {
  const services = { platform } as SettingsServices;
  return render(<SettingsServicesContext value={services}>{section}</SettingsServicesContext>);
}
