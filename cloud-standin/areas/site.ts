// What the operator sets for everybody: site configuration, announcement, menu.
import type { CloudAnnouncement, MenuOverrides, SiteConfig } from '#common/cloud/site';
import { drawnPath } from '../files/addresses';
import type { Routes } from '../http/call';
import type { Seed } from '../state';
import { forSignedIn } from './signIn';

/**
 * The keys are part of the cloud's data: siteRoutes reads them from call.state.data, so a renamed
 * key has to change there too. A null announcement means that there is none to show.
 */
interface SiteData {
  site_config: SiteConfig;
  announcement: CloudAnnouncement | null;
  menu: MenuOverrides;
}

/**
 * Demo and the other seeds share all the texts and switches. Only demo names a default chat model
 * and has an announcement; otherwise both ids are empty strings and the announcement is null.
 */
export function seedSite(seed: Seed): SiteData {
  return {
    site_config: {
      currency: { token: '金币', credit: '积分' },
      payment: { wechat: true, tianque: true },
      register: { enabled: true },
      agreements: {
        register: {
          title: '用户协议',
          content:
            '<p>这是开发云端的演示协议。账号、余额与订单都只存在于本机内存中，重启后恢复原样。</p><p>使用本服务即表示你知道：这里的付款不会产生任何真实费用。</p>',
        },
        privacy: {
          title: '隐私政策',
          content:
            '<p>开发云端只在本机运行，上传的图片和对话不会离开这台电脑。</p><p>停止运行后，所有上传的内容都会被清除。</p>',
        },
      },
      chat_default_model:
        seed === 'demo'
          ? { provider_id: 'cloud:default', model_id: 'deepseek-chat' }
          : { provider_id: '', model_id: '' },
      customer_service: { title: '联系客服', image_url: drawnPath('联系客服', 480, 480) },
    },
    announcement:
      seed === 'demo'
        ? {
            id: 1,
            title: '欢迎使用开发云端，数据在重启后恢复',
            content:
              '<p>这里的一切都可以放心尝试：</p><ul><li>对话、生图、视频和抠图都有回应</li><li>余额用完后，可以在充值页面模拟付款</li><li>兑换码 DEMO-TOKEN 可领取 100 金币</li></ul><p><a href="https://example.com/help">查看帮助</a></p>',
            updated_at: new Date().toISOString(),
          }
        : null,
    menu: {},
  };
}

/**
 * Only the site configuration can be asked for without signing in. It is also the only one passed
 * through withAddresses, since customer_service.image_url holds a path from drawnPath.
 */
export const siteRoutes: Routes = {
  'GET /api/public/site-config': (call) => call.withAddresses(call.state.data.site_config),
  'GET /api/client/announcement/current': forSignedIn((call) => ({ announcement: call.state.data.announcement })),
  'GET /api/client/desktop-menu': forSignedIn((call) => ({ overrides: call.state.data.menu })),
};
