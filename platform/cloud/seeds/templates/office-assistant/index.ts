/*
 * Holds the seed of the office template as plain data, with its longer texts imported from the
 * Markdown files beside it. The template builder turns it into a bundle and a listing.
 */
import type { TemplateSeed } from '../template-seed'
import actionItems from './action-items.md'
import rolePrompt from './role.md'
import systemPrompt from './system.md'

/**
 * Empty docs make the listing report no knowledge pack. The entries in skills must match folder
 * names of the skill market. The cron entry means Fridays at 16:00, and it starts out disabled.
 */
export const officeAssistant: TemplateSeed = {
  id: 'office-assistant',
  name: '行政助理',
  description: '整理会议纪要和周报，跟进待办，起草通知和邮件。',
  category: '办公协作',
  tags: ['办公', '会议', '周报'],
  icon: 'partner/partner_service',
  role: {
    positioning: '把会议、待办和通知整理清楚，让团队少开一次会。',
    duties: ['整理会议纪要', '跟进待办', '起草通知、邮件和周报'],
    goals: ['每个待办都有负责人和期限'],
    tone: '礼貌、清楚',
    boundaries: { inScope: ['会议', '待办', '通知', '周报'], outOfScope: ['人事评价', '代替他人作出承诺'] },
  },
  rolePrompt,
  systemPrompt,
  apps: [],
  agents: [
    {
      slug: 'action-items',
      name: '待办提取',
      description: '从一段文字里找出待办、负责人和期限',
      inputSchema: {
        type: 'object',
        required: ['text'],
        properties: { text: { type: 'string', description: '会议记录、邮件或聊天内容' } },
      },
      skill: actionItems,
    },
  ],
  schedules: [
    {
      id: 'office-assistant-weekly-report',
      name: '周五整理周报',
      cron: '0 16 * * 5',
      target: { type: 'prompt' },
      params: { prompt: '根据这一周的对话和文件，为我起草一份周报。' },
      enabled: false,
    },
  ],
  docs: {},
  skills: ['meeting-notes', 'weekly-report'],
}
