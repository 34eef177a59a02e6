// Cut-outs: the uploaded picture with a transparent ground.
import type { MattingCloudQuota, MattingRelayStatus } from '#common/cloud/gateway';
import { cutOut } from '../files/pictures';
import type { Call, Routes } from '../http/call';
import { Refusal } from '../http/errors';
import { isFile, readFields } from '../http/fields';
import { newId } from '../ids';
import { stageOf, startTask, type Task } from '../tasks';
import { balanceOf, holdBalance } from '../wallet';
import { countersOf } from './account';
import { releaseWhenClosed } from './gateway';
import { accountOf } from './signIn';

/**
 * Handed to call.form as the limit for the upload in segment.
 */
const MAX_PICTURE_MB = 40;

/**
 * The literal kind is what getStatus tests before it treats a task as one of these and reads its
 * picture.
 */
interface MattingTask extends Task {
  kind: 'matting';
  picture: string;
}

/**
 * Takes no seed, so the service starts enabled even where other areas start empty. The price is
 * both what segment holds and what getQuota reports.
 */
export function seedMatting() {
  return { matting: { enabled: true, credit_per_call: 0.5 } };
}

/**
 * Runs every check before it holds any credit, so a refused request costs nothing. The picture is
 * already cut out when the task starts; the task only plays the waiting that getStatus reports.
 */
async function segment(call: Call): Promise<object> {
  const account = accountOf(call);
  const { image } = readFields(Object.fromEntries(call.form(MAX_PICTURE_MB)), { image: isFile });
  const { enabled, credit_per_call } = call.state.data.matting;
  if (!enabled) throw new Refusal(403, '云端抠图服务未开启');
  if (!account.rights.allow_image_matting) throw new Refusal(403, '当前账号未开通 AI 抠图');
  // With a limit of 10, the request that finds 9 used still passes and the one that finds 10 is
  // refused. An unlimited account skips the comparison.
  const { used, limit, unlimited } = countersOf(call.state, account).image_matting_quota_per_month;
  if (!unlimited && used >= limit) throw new Refusal(403, '本月的抠图额度已用完');
  // Held before the first await, so no other request can run between the checks above and the
  // hold.
  const hold = holdBalance(account, { type: 'credit', amount: credit_per_call }, '积分余额不足，请充值后再试');
  releaseWhenClosed(call, account, hold);
  const bytes = await cutOut(new Uint8Array(await image.arrayBuffer()));
  // The caller may have gone while the picture was being cut. Stopping here keeps a file from
  // being stored and a task from being started for a closed request.
  call.closed.throwIfAborted();
  const picture = call.state.files.add(bytes, 'image/png', 'png');
  const id = `cut-${newId()}`;
  // The hold goes along with the task, which from here on carries it together with the account.
  startTask<MattingTask>(call.state, { id, kind: 'matting', account, hold, remark: 'matting', picture });
  return { task_id: id };
}

function getStatus(call: Call, id: string): MattingRelayStatus {
  const account = accountOf(call);
  const task = call.state.tasks.get(id);
  // A task of another kind or another account gets the same answer as one that doesn't exist.
  if (task?.kind !== 'matting' || task.account !== account) throw new Refusal(404, '任务不存在');
  const status = stageOf(call.state, task).status as MattingRelayStatus['status'];
  if (status === 'failed') return { status, error: task.error ?? '抠图失败，请稍后重试' };
  if (status !== 'completed') return { status };
  // Counts up to the end of the task where one is noted, and up to now otherwise.
  const elapsed_ms = (task.endedAt ?? Date.now()) - task.startedAt;
  const image_url = (task as MattingTask).picture;
  return { status, result: call.withAddresses({ image_url, request_id: id, elapsed_ms }) };
}

/**
 * The figure for use comes from the same counter that segment checks, while the monthly allowance
 * is read from the rights of the account.
 */
function getQuota(call: Call): MattingCloudQuota {
  const account = accountOf(call);
  const { enabled, credit_per_call } = call.state.data.matting;
  return {
    matting_enabled: enabled,
    allow_image_matting: account.rights.allow_image_matting,
    image_matting_quota_per_month: account.rights.image_matting_quota_per_month,
    used_this_month: countersOf(call.state, account).image_matting_quota_per_month.used,
    credit_per_call,
    current_credit_balance: balanceOf(account, 'credit'),
  };
}

export const mattingRoutes: Routes = {
  'POST /api/gateway/matting/segment': segment,
  'GET /api/gateway/matting/status/{task_id}': getStatus,
  'GET /api/gateway/matting/quota': getQuota,
};
