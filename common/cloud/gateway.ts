// What the model gateway answers about pictures and cut-outs.

/** One drawn picture: bare base64 of a PNG, or an address. */
export interface GatewayImage {
  b64_json?: string;
  url?: string;
  revised_prompt?: string;
}

export interface ImageTaskStatus {
  status: 'queued' | 'running' | 'completed' | 'failed';
  result?: { data: GatewayImage[] };
  error?: string;
}

export interface MattingRelayStatus {
  status: 'processing' | 'completed' | 'failed';
  result?: { image_url: string; request_id?: string; elapsed_ms?: number };
  error?: string;
}

export interface MattingCloudQuota {
  matting_enabled: boolean;
  allow_image_matting: boolean;
  /** 0: no limit. */
  image_matting_quota_per_month: number;
  used_this_month: number;
  credit_per_call: number;
  current_credit_balance: number;
}
