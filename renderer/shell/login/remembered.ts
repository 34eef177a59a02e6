// The name and the password that the login page remembers when asked to.
import { ref, watch } from 'vue';
import { keepSecret, recallSecret } from '../secrets';
import { writeStoredText } from '../storage';

const USERNAME = 'login_saved_username';
const PASSWORD = 'login_saved_password';

/** A box whose state outlives the page; unticking it forgets at once. */
function rememberBox(key: string, forget: () => void) {
  // Only a stored "1" ticks the box, so it starts unticked when nothing is stored.
  const box = ref(localStorage.getItem(key) === '1');
  // The watcher is not immediate: setting up the box neither writes nor forgets. Ticking stores
  // just the choice; the value itself waits for save.
  watch(box, (isTicked) => {
    writeStoredText(key, isTicked ? '1' : '0');
    if (!isTicked) forget();
  });
  return box;
}

export function useRemembered() {
  const forgetUsername = () => localStorage.removeItem(USERNAME);
  const forgetPassword = () => void keepSecret(PASSWORD, null);
  const rememberUsername = rememberBox('login_remember_username', forgetUsername);
  const rememberPassword = rememberBox('login_remember_password', forgetPassword);

  // savedUsername is read once, here, while recallPassword and save look at the boxes when they
  // are called.
  return {
    rememberUsername,
    rememberPassword,
    savedUsername: rememberUsername.value ? (localStorage.getItem(USERNAME) ?? '') : '',
    // An unticked box ends the chain before the secret is asked for, and a recall without a value
    // becomes "".
    recallPassword: async () => (rememberPassword.value && (await recallSecret(PASSWORD))) || '',
    save(username: string, password: string) {
      if (rememberUsername.value) writeStoredText(USERNAME, username);
      else forgetUsername();
      // Not awaited, so save returns without knowing whether the password has been kept.
      if (rememberPassword.value) void keepSecret(PASSWORD, password);
      else forgetPassword();
    },
  };
}
