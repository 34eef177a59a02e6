type Variable =
  | 'TRELLISK_USER_DATA'
  | 'TRELLISK_CLOUD'
  | 'TRELLISK_DEVTOOLS'
  | 'TRELLISK_HEADLESS'
  | 'TRELLISK_DIALOGS'
  | 'TRELLISK_SKILLS';

/** Whether this is a production build. Tests run the sources, into which no build has written the constant. */
export function isPackaged(): boolean {
  return typeof __PACKAGED__ !== 'undefined' && __PACKAGED__;
}

/** A variable for development and trials. What is handed to users does not listen to the environment. */
export function readEnvironment(name: Variable): string {
  const isTrial = typeof __TRIAL__ !== 'undefined' && __TRIAL__;
  return isPackaged() && !isTrial ? '' : (process.env[name] ?? '');
}
