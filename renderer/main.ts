import './shell/styles/main.css';
import { createPinia } from 'pinia';
import { createApp, nextTick } from 'vue';
import { keepFrame, letKeptFramePaint } from '#bridge/page/keptFrame';
import App from './App.vue';
import { router } from './router';
import { followLogin } from './shell/cloud/followLogin';
import { restoreCloudToken } from './shell/cloud/token';
import { refuseStrayFiles } from './shell/files';
import { appName } from './shell/identity';
import { useCloudAuthStore } from './shell/stores/cloudAuth';
import { useSiteConfigStore } from './shell/stores/siteConfig';
import { useThemeStore } from './shell/stores/theme';

document.title = appName;
refuseStrayFiles();
void restoreCloudToken(); // asked for first: the first page waits for it, and for nothing else
await letKeptFramePaint();
createApp(App).use(router).use(createPinia()).mount('#app');
followLogin(router);
useThemeStore();
void useSiteConfigStore().fetch();
await restoreCloudToken();
useCloudAuthStore().init();
await router.isReady();
await nextTick();
performance.mark('drawn');
if (router.currentRoute.value.name === 'chat') keepFrame(); // where a start leads, and before the page's code has come
// What the user has paid for is followed on whatever page.
void import('./views/account/payment/openOrders').then(({ followOpenOrders }) => followOpenOrders());
void import('./views/video/tasks/unfinished').then(({ followUnfinishedTasks }) => followUnfinishedTasks());
