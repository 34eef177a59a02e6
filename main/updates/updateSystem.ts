// What differs between systems when an update is found and installed.
import { spawn } from 'node:child_process';

interface UpdateSystem {
  /** The feed's description of the release for this system */
  description: string;
  /**
   * Starts a downloaded installer, which outlives this process; `isAsked` tells a wish to install from a mere quit.
   * None where the user puts the file in place.
   */
  startInstaller?(path: string, isAsked: boolean): void;
}

const windows: UpdateSystem = {
  description: 'latest.yml',
  startInstaller(path, isAsked) {
    // With "/S" the setup program shows no window, and doesn't start the application once it is installed.
    spawn(path, isAsked ? [] : ['/S'], { detached: true, stdio: 'ignore' })
      .on('error', (error) => console.error('The installer did not start:', error.message))
      .unref();
  },
};

const macos: UpdateSystem = { description: 'latest-mac.yml' };

export function updateSystem(): UpdateSystem {
  return process.platform === 'darwin' ? macos : windows;
}
