// The reseller channel of an account.
import type { OrderStatus } from './store';

/**
 * Separate from `OrderStatus`, though `pending` occurs in both: the word alone does not tell
 * whether an order or its commission is meant.
 */
export type CommissionStatus = 'none' | 'pending' | 'confirmed' | 'settled' | 'cancelled';

export interface OemProject {
  project_key: string;
  name: string;
  commission_enabled: boolean;
  /** A fraction: 0.125 is 12.5 %. */
  commission_rate: number;
  role: 'owner' | 'manager';
}

export interface OemChannelSummary {
  total_order_amount: number;
  total_commission_amount: number;
  month_order_amount: number;
  month_commission_amount: number;
}

export interface ChannelBuyer {
  id: number;
  nickname: string;
  username: string;
}

export interface OemChannelOrder {
  id: number;
  order_no: string;
  oem_project_name: string;
  oem_project_key: string;
  user: ChannelBuyer;
  plan: { name: string };
  amount: number;
  commission_amount: number;
  status: OrderStatus;
  /** Shown in place of `status`. */
  derived_status?: OrderStatus;
  paid_at?: string;
}

/**
 * Carries the order's number, project and plan itself, so a row can be shown without its order.
 * The names differ from `OemChannelOrder`: `buyer` and `order_amount` here are `user` and `amount`
 * there, and `status` takes the words of `CommissionStatus`.
 */
export interface OemCommission {
  id: number;
  order_no: string;
  oem_project_name: string;
  oem_project_key: string;
  buyer: ChannelBuyer;
  plan: { name: string };
  order_amount: number;
  commission_amount: number;
  status: CommissionStatus;
  confirmed_at?: string;
}
